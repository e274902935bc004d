import { useEffect, useRef } from 'react'
import { create } from 'zustand'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import { Card } from '../../../controls/layout/Card'
import { ToolApproval } from './ToolApproval'

/** Returns the style of an approval request. Calls that can't be undone are shown as a warning. */
export const approvalStyle = ({ isDestructive, isUndoable, losesNothing }: PendingToolApproval) =>
  isDestructive && !isUndoable && !losesNothing
    ? ({ tone: 'warning', title: '破坏性操作，等待人工确认' } as const)
    : ({ tone: 'asking', title: '等待你的同意' } as const)

/** The visible part from which a request counts as seen, because its edge alone doesn't tell what it asks. */
const SEEN_FROM = 0.5

/** The approval requests that are visible right now, by id. */
export const useSeenApprovals = create<Record<string, boolean>>()(() => ({}))

/** An approval request below its tool call in the transcript. */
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
      <Card {...approvalStyle(approval)}>
        <ToolApproval approval={approval} />
      </Card>
    </div>
  )
}
