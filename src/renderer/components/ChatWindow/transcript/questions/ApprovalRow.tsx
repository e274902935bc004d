import { useEffect, useRef } from 'react'
import { create } from 'zustand'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import { Card } from '../../../controls/layout/Card'
import { ToolApproval } from './ToolApproval'

/** How a request is set apart: what can't be undone warns. */
export const lookOf = ({ isDestructive, isUndoable, losesNothing }: PendingToolApproval) =>
  isDestructive && !isUndoable && !losesNothing
    ? ({ tone: 'warning', title: '破坏性操作，等待人工确认' } as const)
    : ({ tone: 'asking', title: '等待你的同意' } as const)

/** Of an edge alone nobody can tell what is asked. */
const SEEN_FROM = 0.5

/** Requests whose row can be seen right now, by id. */
export const useSeenApprovals = create<Record<string, boolean>>()(() => ({}))

/** A call that waits for consent, under its line in the transcript. */
export function ApprovalRow({ approval }: { approval: PendingToolApproval }) {
  const row = useRef<HTMLDivElement>(null)
  const { approvalId } = approval
  useEffect(() => {
    const see = (isSeen: boolean) => useSeenApprovals.setState({ [approvalId]: isSeen })
    const observer = new IntersectionObserver(
      (entries) => see((entries.at(-1)?.intersectionRatio ?? 0) >= SEEN_FROM),
      { threshold: SEEN_FROM },
    )
    observer.observe(row.current!)
    return () => {
      observer.disconnect()
      see(false)
    }
  }, [approvalId])
  return (
    <div ref={row}>
      <Card {...lookOf(approval)}>
        <ToolApproval approval={approval} />
      </Card>
    </div>
  )
}
