import { characterLimitOf } from '../../../models/request/characterLimitOf'
import { ModelError } from '../../../models/request/ModelError'
import type { LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { factsOfTask } from '../../history/factsOfTask'
import { taskFileCache } from '../../memory/taskFileCache'
import { requirementPrompt } from '../../prompts/requirementPrompt'
import { runningTask } from '../../task/runningTasks'
import type { AgentState } from '../../task/state/AgentState'
import { saveProgress, type LoopRun, withOpenFolders } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { compactHistory } from './compactHistory'

const compactionThreshold = 0.8
/**
 * The assumed limit for a model with unknown context length. If the real one is lower, the service rejects the request
 * and reports it.
 */
const defaultRoom = 96_000

/**
 * Compacts the conversation when it leaves too little room for the next request. This happens as late as possible,
 * because the model loses details and the service its cache.
 */
export async function makeRoom(state: LoopState, run: LoopRun): Promise<LoopState> {
  if (state.continuations > 0) return state // the model is continuing an answer
  const { toolRegistry, llmProvider, stream } = run
  const { task } = withOpenFolders(run, state)
  const messages = [...state.earlier, ...state.messages]
  const reportedRoom = llmProvider.roomForMessages?.(toolRegistry.getToolDefinitions()) ?? Infinity
  const room = reportedRoom === Infinity ? defaultRoom : reportedRoom
  const size = sizeOf(messages)
  // Don't retry in every round if the last attempt saved too little.
  if (size <= Math.max(room * compactionThreshold, state.triedTokens * 1.1)) return state
  const files = await taskFileCache.get(task.conversationId) // without changed files
  const shorter = compactHistory({
    messages,
    room,
    facts: [...promptsOf(task), ...(await factsOfTask(task, [], characterLimitOf(llmProvider)))],
    files: [...(files.size > 0 ? files : state.memory.fileReadCache)].map(([path, { content }]) => ({
      path,
      content,
    })),
  })
  if (!shorter || sizeOf(shorter) > size * 0.9) return { ...state, triedTokens: size }
  state.memory.shownRelatedFiles.clear() // the compacted conversation no longer contains them
  stream.emitOperation(`🗜️ 上下文压缩：历史 ${messages.length} 条消息已精简，释放 token 空间`)
  runningTask(task.taskId)?.turn?.compact(shorter)
  return saveProgress({ ...state, earlier: shorter, messages: [], isCompacted: true, triedTokens: 0 }, run)
}

const sizeOf = (messages: LLMMessage[]): number =>
  messages.reduce((sum, message) => sum + tokensOf(message), 0)

/** Returns the prompts of the current role and requirement, which aren't messages of the user. */
function promptsOf({ rolePrompt, requirements, currentRequirementIndex: at }: AgentState): string[] {
  const requirement = requirements[at]
  return [
    rolePrompt,
    requirement ? requirementPrompt(requirement, `${at + 1}/${requirements.length}`) : '',
  ].filter(Boolean)
}

/**
 * Compacts the conversation after the service has rejected a request as too long. Rethrows the error if that isn't the
 * cause or nothing can be shortened.
 */
export async function makeRoomAfter(refusal: unknown, state: LoopState, run: LoopRun): Promise<LoopState> {
  const isTooLong = refusal instanceof ModelError && refusal.failure === 'length'
  const shorter = isTooLong ? await makeRoom(state, run) : state
  if (shorter.earlier === state.earlier) throw refusal
  return shorter
}
