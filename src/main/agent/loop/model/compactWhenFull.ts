import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { LLMMessage, LLMProvider, OfferedTool } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { taskFileCache } from '../../memory/taskFileCache'
import type { AgentState } from '../../task/state/AgentState'
import { compactHistory } from './compactHistory'

interface NextRequest {
  /** The whole conversation so far. */
  messages: LLMMessage[]
  /** The round of this run, from 0. */
  round: number
  tools: OfferedTool[]
  llmProvider: LLMProvider
  task: Pick<AgentState, 'conversationId' | 'goal' | 'plan'>
  /** The calls of the whole task. */
  records: ToolExecutionRecord[]
}

const fullShare = 0.75

/**
 * A shorter conversation to go on with, when the next request would be too full; nothing as long as it isn't. Each time
 * the model loses some of what it has read and the service what it has cached, so it comes as late as it can.
 */
export async function compactWhenFull(next: NextRequest): Promise<LLMMessage[] | undefined> {
  const { messages, task, records } = next
  const room = next.llmProvider.roomForMessages?.(next.tools) ?? Infinity
  if (!isFull(next, room)) return undefined
  const snapshots = await taskFileCache.get(task.conversationId)
  const { compressed, compacted } = compactHistory({
    messages,
    readFiles: [...snapshots].map(([path, { raw, content }]) => ({ path, content: raw ?? content })),
    changedPaths: records.flatMap(({ changedFiles = [] }) => changedFiles),
    keywords: keywordsOf(task),
    room,
  })
  return compacted ? compressed : undefined
}

/** Where nobody knows how much the model reads, the number of messages has to do. */
function isFull({ messages, round }: NextRequest, room: number): boolean {
  if (room === Infinity) return messages.length > 40 || (messages.length > 24 && round % 3 === 0)
  return messages.reduce((sum, message) => sum + tokensOf(message), 0) > room * fullShare
}

function keywordsOf({ goal, plan }: NextRequest['task']): string[] {
  const texts = plan.flatMap((step) => [
    step.description,
    ...(step.actions ?? []),
    step.verification,
    step.reason,
  ])
  return [goal, ...texts]
    .join('\n')
    .split(/[\s,;，；、]+/)
    .filter(Boolean)
}
