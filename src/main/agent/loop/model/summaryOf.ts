import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { estimateTokens } from '../../../../shared/models/estimateTokens'

const title = '[上下文压缩] 以下为'
const mostLines = 30
const kinds = {
  tool: { label: '工具结果', longest: 1500 },
  assistant: { label: 'AI回复', longest: 800 },
  user: { label: '用户/系统', longest: 500 },
  system: { label: '用户/系统', longest: 500 },
}
const lineStart = /\n(?=(?:工具结果|AI回复|用户\/系统): )/
const longestEarlierLine = 120
const mostOfEarlier = 2000

export const isSummary = (message: LLMMessage): boolean => textOf(message).startsWith(title)

/** What was said and done, in a line a message; an earlier summary goes on in it, shorter. */
export function summaryOf(messages: LLMMessage[], earlier: LLMMessage | undefined, room: number): string {
  const [head = '', ...earlierLines] = earlier ? textOf(earlier).split(lineStart) : []
  const count = messages.length + Number(/\d+/.exec(head)?.[0] ?? 0)
  const before = earlierLines.map((line) => line.replace(/\s+/g, ' ').slice(0, longestEarlierLine))
  const lines = messages.flatMap((message) => lineOf(message) ?? []).slice(-mostLines)
  return [
    `${title} ${count} 条历史对话的自动摘要：`,
    ...lastOf(before, (line) => line.length, Math.min(mostOfEarlier, room / 4)),
    ...lastOf(lines, estimateTokens, room),
  ].join('\n')
}

function lineOf(message: LLMMessage): string | undefined {
  const calls = (message.tool_calls ?? []).map((call) => `[${call.function.name} ${call.function.arguments}]`)
  const text = [textOf(message).trim(), ...calls].filter(Boolean).join(' ')
  const { label, longest } = kinds[message.role]
  return text && `${label}: ${text.slice(0, longest)}`
}

function lastOf(lines: string[], sizeOf: (line: string) => number, most: number): string[] {
  let size = 0
  return lines.slice(lines.findLastIndex((line) => (size += sizeOf(line)) > most) + 1)
}
