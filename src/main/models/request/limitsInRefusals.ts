import type { JsonRecord } from '../../../shared/record'
import type { ModelError } from './ModelError'
import { textOf } from './messageContent'
import type { LLMMessage, OfferedTool } from './types'

/** The limit of most services that have one. It is used if the refusal doesn't name the number. */
const usualLimit = 128

/** Returns how many tools a service takes, if it has refused a request because it had more; else undefined. */
export function toolLimitIn({ status, detail }: ModelError, sent: number): number | undefined {
  const isAboutCount =
    /\b(?:tools?|functions?|function_declarations)\b|工具|函数/i.test(detail) &&
    /too (?:long|many)|max|at most|exceed|limit|more than|上限|最多|超过/i.test(detail)
  if ((status !== 400 && status !== 422) || !isAboutCount) return undefined
  return lowerNumberIn(detail, sent) ?? (sent > usualLimit ? usualLimit : undefined)
}

/** Returns the longest answer that a service allows, if it has refused a request because it asked for a longer one. */
export function answerLimitIn({ status, detail }: ModelError, body: JsonRecord): number | undefined {
  const sent = body.max_tokens ?? body.max_output_tokens
  const isRefused = (status === 400 || status === 422) && /max_(?:output_)?tokens/.test(detail)
  return isRefused && typeof sent === 'number' ? lowerNumberIn(detail, sent) : undefined
}

/** Returns the highest number in a refusal that is lower than what was sent. */
function lowerNumberIn(detail: string, sent: number): number | undefined {
  const named = [...detail.matchAll(/\d+/g)].map(Number).filter((number) => number > 9 && number < sent)
  return named.length > 0 ? Math.max(...named) : undefined
}

/**
 * Returns the tools that fit into a request: the program's own, then those of whole MCP servers, in the same order each
 * time. `missing` are the servers for which no room is left.
 */
export function withinToolLimit(
  tools: OfferedTool[],
  limit: number,
): { tools: OfferedTool[]; missing: string[] } {
  if (tools.length <= limit) return { tools, missing: [] }
  let room = limit - tools.filter(({ server }) => server === undefined).length
  const missing = [...new Set(tools.flatMap(({ server }) => server ?? []))].filter((server) => {
    const size = tools.filter((tool) => tool.server === server).length
    if (size > room) return true
    room -= size
    return false
  })
  return { tools: tools.filter(({ server = '' }) => !missing.includes(server)), missing }
}

export const explainMissingServers = (missing: string[]): string =>
  `这个模型服务一次收不下这么多工具，所以 MCP 服务器 ${missing.join('、')} 的工具现在用不了。`

/** Tells the model which servers are missing. The sentence stays in the same place, so that caches hold. */
export function withMissingServers(messages: LLMMessage[], missing: string[]): LLMMessage[] {
  const [first, ...others] = messages
  if (missing.length === 0 || !first) return messages
  const told = explainMissingServers(missing)
  return first.role === 'system'
    ? [{ ...first, content: `${textOf(first)}\n\n${told}` }, ...others]
    : [{ role: 'system', content: told }, ...messages]
}
