import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { LLMMessage, LLMProvider, OfferedTool } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { type Snapshots, taskFileCache } from '../../memory/taskFileCache'
import { lastFolder } from '../../calls/CallMemory'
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
  /** What the task knows of files. */
  files: Snapshots
  /** How many messages there were when shortening them last gained too little. */
  triedMessages: number
}

const fullShare = 0.75

/**
 * A shorter conversation to go on with, when the next request would be too full; nothing as long as it isn't, and the
 * same one when shortening gains too little. Each time the model loses some of what it has read and the service what it
 * has cached, so it comes as late as it can.
 */
export async function compactWhenFull(next: NextRequest): Promise<LLMMessage[] | undefined> {
  const { messages, task, records } = next
  const room = next.llmProvider.roomForMessages?.(next.tools) ?? Infinity
  if (!isFull(next, room)) return undefined
  const compact = () =>
    compactHistory({
      messages,
      readFiles: [...next.files].map(([path, { content }]) => ({ path, content })),
      changedPaths: records.flatMap(({ changedFiles = [] }) => changedFiles),
      wanted: wordsOf(task),
      currentFolder: lastFolder(records),
      room,
    })
  const { compressed, compacted } = compact()
  // What stays in any case may be all there is: then it would be shortened again in every round, for nothing.
  if (!compacted || sizeOf(compressed) >= sizeOf(messages) * 0.9) return messages
  await taskFileCache.get(task.conversationId) // forgets the files that have changed since
  return compact().compressed
}

/** What most models read, where nobody knows how much this one does. A refusal tells when it is less. */
const usualRoom = 32_000

function isFull({ messages, triedMessages }: NextRequest, room: number): boolean {
  if (room !== Infinity) return sizeOf(messages) > room * fullShare
  return messages.length > triedMessages * 1.1 && sizeOf(messages) > usualRoom
}

function sizeOf(messages: LLMMessage[]): number {
  return messages.reduce((sum, message) => sum + tokensOf(message), 0)
}

function wordsOf({ goal, plan }: NextRequest['task']): string {
  const steps = plan.flatMap(({ description, actions = [], verification }) => [
    description,
    ...actions,
    verification,
  ])
  return [goal, ...steps].join('\n')
}
