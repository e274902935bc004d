import { isRecord } from '../../../shared/record'
import { smartJsonParse } from '../answers/json'
import type { TaskRun } from '../task/TaskRun'
import type { TeamRole } from './teamRoles'

const maxTalkLength = 2000

/**
 * Asks the model whether a message needs the whole team. Thanks and questions are left to a single agent. If the reply
 * is unclear, the team works, since the user has chosen it.
 */
export async function isTeamWork(
  { task, llmProvider }: TaskRun,
  roles: readonly TeamRole[],
): Promise<boolean> {
  const { stream, signal, request } = task
  const talk = request.context.earlierMessages
    ?.map(({ role, content }) => `${role === 'user' ? '用户' : '助手'}：${content}`)
    .join('\n')
    .slice(-maxTalkLength)
  try {
    const { content, tokenUsage } = await llmProvider.chat(
      [
        {
          role: 'system',
          content: `用户给一个团队（${roles.map(({ name }) => name).join('、')}）发了一条消息。判断它需不需要团队动手：要做出、修改或检查什么，或是在回答团队的提问，就需要；寒暄、感谢、提问，一句话就能回答的，不需要。只输出 JSON：{"needsTeam": true} 或 {"needsTeam": false}`,
        },
        {
          role: 'user',
          content: [talk && `之前的对话：\n${talk}`, `消息：${request.goal}`].filter(Boolean).join('\n\n'),
        },
      ],
      { temperature: 0, withoutReasoning: true, signal, onRetryWait: stream.emitRetryWait },
    )
    if (tokenUsage) stream.accumulateTokenUsage(tokenUsage)
    const parsed = smartJsonParse(content)
    return !(parsed.success && isRecord(parsed.data) && parsed.data.needsTeam === false)
  } catch {
    return true // the first role will report the error of the model service
  }
}
