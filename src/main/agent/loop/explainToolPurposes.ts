import { isLoopbackAddress } from '../../../shared/addresses'
import { messageOf } from '../../../shared/result'
import type { LLMProvider, ToolCall } from '../../models/request/types'
import { isRecord } from '../../../shared/record'
import { endOfJson } from '../../../shared/text/endOfJson'
import { SHELL_TOOL } from '../../tools/registry/toolNames'
import { smartJsonParse } from '../answers/json'
import type { StreamingManager } from '../task/stream/StreamingManager'

interface AnnouncedCalls {
  calls: ToolCall[]
  /** What the model says before its calls. */
  text: string
  goal: string
  llmProvider: LLMProvider
  stream: Pick<StreamingManager, 'emitToolPurpose'>
  signal: AbortSignal
}

/** Has the page say why the agent runs its commands, where it has not said so itself. What happens to a file shows by itself. */
export async function explainToolPurposes(announced: AnnouncedCalls): Promise<void> {
  const { text, goal, llmProvider, stream, signal } = announced
  const calls = announced.calls.filter((call) => call.function.name === SHELL_TOOL)
  const { baseUrl } = llmProvider.config
  const isLocal = !URL.canParse(baseUrl) || isLoopbackAddress(baseUrl) // it would keep the next round waiting
  if (calls.length === 0 || text.trim() || isLocal) return
  try {
    const { content } = await llmProvider.chat([{ role: 'user', content: orderFor(calls, goal) }], {
      maxTokens: 400,
      temperature: 0.2,
      concise: true,
      enableDeepThink: false,
      signal,
    })
    const purposes = purposesIn(content)
    if (purposes.length > 0 && !signal.aborted) stream.emitToolPurpose(purposes)
  } catch (error) {
    if (!signal.aborted) console.warn('[tool-purpose] 生成失败，已忽略:', messageOf(error))
  }
}

function orderFor(calls: ToolCall[], goal: string): string {
  const lines = calls.map(({ id, function: { name, arguments: args } }) =>
    JSON.stringify({ id, name, args: args.slice(0, 250) }),
  )
  return [
    '你是开发助手的执行说明器。',
    `用户目标：${goal.slice(0, 300) || '（未提供）'}`,
    `Agent 即将调用以下工具：\n${lines.join('\n')}`,
    '请结合用户目标，为每个工具写一句不超过 25 字的中文用途说明，说明为什么做这一步。',
    '只输出 JSON 数组，每项格式 {"id":"...","purpose":"..."}，id 必须与输入一致，不要输出任何其他内容。',
  ].join('\n')
}

function purposesIn(answer: string): { toolCallId: string; purpose: string }[] {
  const start = answer.indexOf('[')
  const end = start < 0 ? -1 : endOfJson(answer, start)
  const list = end < 0 ? undefined : smartJsonParse(answer.slice(start, end))
  if (!list?.success || !Array.isArray(list.data)) return []
  return list.data.filter(isRecord).flatMap(({ id, purpose }) => {
    if (typeof id !== 'string' || typeof purpose !== 'string' || !purpose.trim()) return []
    return { toolCallId: id, purpose: purpose.trim().slice(0, 60) }
  })
}
