/*
 * Chooses between the figures of the task and those of the message, then shows only what is known:
 * no time at 0 ms, no tokens or credits at a total of 0, and no credits without a positive rate.
 */
import type { ChatMessage } from '../../../../../../shared/conversation'
import { formatNumber } from '../../../../../../shared/text/formatNumber'
import { getCreditsPer1kTokens, tokensToCredits } from '../../../../../services/creditsClient'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'
import { Icon } from '../../../../../theme/Icon'
import { formatDuration } from '../../../formatDuration'
import { TokenCount } from './TokenUsagePopover'
import './messageStats.css'

/** Shows the time, credits and tokens that an answer has used. `task` is the task that gave the answer. */
export function MessageStats({ message, task }: { message: ChatMessage; task?: AgentTask }) {
  // A task total of 0 counts as missing, so the message's usage takes over.
  const usage = task?.tokenUsage?.total ? task.tokenUsage : message.tokenUsage
  // Unlike the total, a task duration of 0 is kept, because `??` skips only null and undefined.
  const elapsed = task?.durationMs ?? message.durationMs ?? 0
  const total = usage?.total ?? 0
  // The message's flag matters only when the task has no total. With a task total of 900 it is
  // ignored, and only `usage.estimated` can add the "≈".
  const isEstimated = usage?.estimated || (!task?.tokenUsage?.total && message.tokenUsageEstimated)
  const about = isEstimated ? '≈' : ''
  const rate = getCreditsPer1kTokens()
  return (
    <div className="message-stats">
      {elapsed > 0 && (
        <span title="本条回答的生成耗时">
          <Icon name="Timer" size={11} /> 耗时 <b>{formatDuration(elapsed)}</b>
        </span>
      )}
      {usage && total > 0 && (
        <>
          {rate > 0 && (
            <span
              title={
                isEstimated
                  ? '上游未返回用量，此为前端估算'
                  : `按每 1K token 消耗 ${rate} Credit 计算（未满 0.01 也会实际扣除）`
              }
            >
              <Icon name="Coins" size={11} /> Credits <b>{about + formatNumber(tokensToCredits(total), 2)}</b>
            </span>
          )}
          <TokenCount usage={usage} about={about} />
        </>
      )}
    </div>
  )
}
