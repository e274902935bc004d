import type { ReactNode } from 'react'
import { connectionDialog } from '../../../../shared/models/connectionDialog'
import { sendPageEvent } from '../../../pageEvents'
import { Button } from '../../controls/buttons/Button'

interface UnfinishedProps {
  status: 'error' | 'cancelled' | 'waiting'
  title: string
  reason?: string
  /** Whether nothing was said since: else there is no way on from here. */
  isLast: boolean
  /** The ways on. */
  children?: ReactNode
}

/** Says plainly that something was not finished, and why or what it needs. */
export function Unfinished({ status, title, reason = '', isLast, children }: UnfinishedProps) {
  return (
    <div className="run-unfinished" data-status={status} data-past={!isLast || undefined}>
      <span>
        <strong>{title}</strong>
        {reason}
      </span>
      {isLast && reason.includes(connectionDialog) && (
        <Button kind="primary" onClick={() => sendPageEvent('model:connect')}>
          打开 API 设置
        </Button>
      )}
      {isLast && children}
    </div>
  )
}
