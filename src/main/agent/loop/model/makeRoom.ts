import { characterLimitOf } from '../../../models/request/characterLimitOf'
import { ModelError } from '../../../models/request/ModelError'
import type { LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { factsOfTask } from '../../history/factsOfTask'
import { taskFileCache } from '../../memory/taskFileCache'
import { requirementPrompt } from '../../prompts/requirementPrompt'
import { runningTask } from '../../task/runningTasks'
import type { AgentState } from '../../task/state/AgentState'
import { keep, type LoopRun, withOpenFolders } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { compactHistory } from './compactHistory'

const fullShare = 0.8
/** For a model of which nobody knows how much it reads. A refusal tells when it is less. */
const usualRoom = 96_000

/**
 * A shorter conversation takes the place of one that leaves too little room for the next request. Each time the model
 * loses some of what it has read, and the service what it has cached, so it comes as late as it can.
 */
export async function makeRoom(state: LoopState, run: LoopRun): Promise<LoopState> {
  if (state.continuations > 0) return state // the model goes on from its last words
  const { toolRegistry, llmProvider, stream } = run
  const { task } = withOpenFolders(run, state)
  const messages = [...state.earlier, ...state.messages]
  const known = llmProvider.roomForMessages?.(toolRegistry.getToolDefinitions()) ?? Infinity
  const room = known === Infinity ? usualRoom : known
  const size = sizeOf(messages)
  // What stays in any case may be all there is: then it would be shortened again in every round, for nothing.
  if (size <= Math.max(room * fullShare, state.triedTokens * 1.1)) return state
  const files = await taskFileCache.get(task.conversationId) // without those that have changed since
  const shorter = compactHistory({
    messages,
    room,
    facts: [...ordersOf(task), ...(await factsOfTask(task, [], characterLimitOf(llmProvider)))],
    files: [...(files.size > 0 ? files : state.memory.fileReadCache)].map(([path, { content }]) => ({
      path,
      content,
    })),
  })
  if (!shorter || sizeOf(shorter) > size * 0.9) return { ...state, triedTokens: size }
  state.memory.shownRelatives.clear() // the model no longer sees them
  stream.emitOperation(`🗜️ 上下文压缩：历史 ${messages.length} 条消息已精简，释放 token 空间`)
  runningTask(task.taskId)?.turn?.compact(shorter)
  return keep({ ...state, earlier: shorter, messages: [], isCompacted: true, triedTokens: 0 }, run)
}

const sizeOf = (messages: LLMMessage[]): number =>
  messages.reduce((sum, message) => sum + tokensOf(message), 0)

/** What the model is at work on, beside what the user has said. */
function ordersOf({ order, requirements, currentRequirementIndex: at }: AgentState): string[] {
  const requirement = requirements[at]
  return [
    order,
    requirement ? requirementPrompt(requirement, `${at + 1}/${requirements.length}`) : '',
  ].filter(Boolean)
}

/** A request that the service has refused as too long tells how much it takes. Throws when nothing can give way. */
export async function makeRoomAfter(refusal: unknown, state: LoopState, run: LoopRun): Promise<LoopState> {
  const isTooLong = refusal instanceof ModelError && refusal.failure === 'length'
  const shorter = isTooLong ? await makeRoom(state, run) : state
  if (shorter.earlier === state.earlier) throw refusal
  return shorter
}
