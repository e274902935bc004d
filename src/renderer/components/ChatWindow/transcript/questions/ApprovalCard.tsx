import { useState } from 'react'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import { parseRecord } from '../../../../../shared/record'
import { Button } from '../../../controls/Button'
import { Card } from '../../../controls/Card'
import { withoutEmoji } from '../withoutEmoji'

/** A tool call that waits for the user's consent. The agent takes the card away. */
export function ApprovalCard({ taskId, approval }: { taskId: string; approval: PendingToolApproval }) {
  const [isAnswered, setAnswered] = useState(false)
  const { approvalId, toolName, args, reason, isDestructive } = approval
  const answer = async (operation: 'approveTool' | 'rejectTool') => {
    setAnswered(true)
    const reply = await hostApi.agent[operation](taskId, toolName, approvalId).catch(() => undefined)
    if (!reply?.success) setAnswered(false)
  }
  return (
    <Card
      tone={isDestructive ? 'warning' : 'asking'}
      title={isDestructive ? '要删除文件，需要你的确认' : `要使用工具 ${toolName}，需要你的确认`}
    >
      <pre>{objectOf(args)}</pre>
      <p>{isDestructive ? '3 分钟内没有确认，就不会执行。' : withoutEmoji(reason)}</p>
      <div className="card-buttons">
        <Button disabled={isAnswered} onClick={() => answer('rejectTool')}>
          不允许
        </Button>
        <Button
          kind={isDestructive ? 'plain' : 'primary'}
          isDanger={isDestructive}
          disabled={isAnswered}
          onClick={() => answer('approveTool')}
        >
          {isDestructive ? '允许删除' : '允许'}
        </Button>
      </div>
    </Card>
  )
}

/** The command or the file; any other arguments as they are. */
function objectOf(args: string): string {
  const { command, path } = parseRecord(args) ?? {}
  const object = command ?? path
  return typeof object === 'string' ? object : args
}
