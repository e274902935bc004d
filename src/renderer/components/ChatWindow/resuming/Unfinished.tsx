import type { ReactNode } from 'react'
import { connectionDialog } from '../../../../shared/models/connectionDialog'
import { sendPageEvent } from '../../../pageEvents'
import { Button } from '../../controls/buttons/Button'

interface UnfinishedProps {
  status: 'error' | 'cancelled' | 'waiting'
  title: string
  reason?: string
  /** Whether this is the last message. Only then are the buttons shown. */
  isLast: boolean
  /** Buttons to continue or retry. */
  children?: ReactNode
}

/** Tells the user that something wasn't finished, with the reason or with what it needs. */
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
