import { isRecord } from '../../../shared/record'
import { smartJsonParse } from '../answers/json'
import type { TaskRun } from '../task/TaskRun'
import type { TeamRole } from './teamRoles'

const maxTalkLength = 2000

/**
 * Asks the model which roles have something to do for a message. None has for thanks and questions, which are left to a
 * single agent. If the reply is unclear, all of them work, since the user has chosen the team.
 */
export async function rolesForGoal(
  { task, llmProvider }: TaskRun,
  roles: readonly TeamRole[],
): Promise<readonly TeamRole[]> {
  const { stream, signal, request } = task
  const talk = request.context.earlierMessages
    ?.map(({ role, content }) => `${role === 'user' ? '用户' : '助手'}：${content}`)
    .join('\n')
    .slice(-maxTalkLength)
  const list = roles.map(({ id, name, description }) => `- ${id}：${name}（${description}）`).join('\n')
  try {
    const { content, tokenUsage } = await llmProvider.chat(
      [
        {
          role: 'system',
          content: `用户给一个团队发了一条消息，成员依次是：
${list}
判断哪些成员有事要做，只输出 JSON：{"roles": ["成员的 id"]}
- 一个人就能做好的，只写那一个；改动小而明白时，不需要另外的人来分析、设计或测试。
- 寒暄、感谢、提问，一句话就能回答的，谁都不需要：{"roles": []}`,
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
    const named = parsed.success && isRecord(parsed.data) ? parsed.data.roles : undefined
    if (!Array.isArray(named)) return roles
    const chosen = roles.filter(({ id, name }) => named.includes(id) || named.includes(name))
    return chosen.length > 0 || named.length === 0 ? chosen : roles
  } catch {
    return roles // the first role will report the error of the model service
  }
}
