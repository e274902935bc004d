import { assumedRoom } from '../../../../shared/models/models'
import { characterLimitOf } from '../../../models/request/characterLimitOf'
import { ModelError } from '../../../models/request/ModelError'
import type { LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { factsOfTask, instructionsOf } from '../../history/factsOfTask'
import { taskFileCache } from '../../memory/taskFileCache'
import { requirementPrompt } from '../../prompts/requirementPrompt'
import { runningTask } from '../../task/runningTasks'
import type { AgentState } from '../../task/state/AgentState'
import { withImages } from '../../vision/withImages'
import { saveProgress, type LoopRun, withOpenFolders } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { makesNoProgress } from '../repetition/makesNoProgress'
import { compactHistory, splitHistory } from './compactHistory'
import { takeNotes } from './takeNotes'

const compactionThreshold = 0.8
/** Returns the number of tokens that the messages of a request may take. */
function roomOf({ llmProvider, toolRegistry }: LoopRun): number {
  const room = llmProvider.roomForMessages?.(toolRegistry.getToolDefinitions()) ?? Infinity
  return room === Infinity ? assumedRoom : room
}

/** The share of the room that a compaction is sure to free for the results of the latest calls. */
const shareOfResults = 0.75

/** The size in tokens of a result of which only the beginning is kept. */
const cutResultSize = 300

/** Returns the tokens that the results of `count` calls may take, so that the model can read them all at once. */
export function roomForResults({ earlier, messages }: LoopState, count: number, run: LoopRun): number {
  const room = roomOf(run)
  const free = Math.max(room * shareOfResults, room - sizeOf([...earlier, ...messages]))
  return free - (count - 1) * cutResultSize
}

/**
 * Compacts the conversation when it leaves too little room for the next request. This happens as late as possible,
 * because the model loses details and the service its cache.
 */
export async function makeRoom(before: LoopState, run: LoopRun): Promise<LoopState> {
  if (before.continuations > 0) return before // the model is continuing an answer
  const { llmProvider, stream } = run
  const messages = [...before.earlier, ...before.messages]
  const room = roomOf(run)
  const sizeWithImages = async (messages: LLMMessage[]) =>
    sizeOf(await withImages(messages, llmProvider.config))
  const size = await sizeWithImages(messages)
  // Don't retry in every round if the last attempt saved too little.
  if (size <= Math.max(room * compactionThreshold, before.triedTokens * 1.1)) return before
  const { older, recent } = splitHistory(messages, room)
  if (older.every(({ summary }) => summary)) return { ...before, triedTokens: size }
  const { state, notes } = await takeNotes(before, [messages[0]!, ...older], room, run)
  const { task } = withOpenFolders(run, state)
  const { conversationId, workspacePath } = task
  const files = await taskFileCache.get(conversationId) // without changed files
  const { record, turn } = runningTask(task.taskId) ?? {}
  record?.add(older)
  const instructions = [...promptsOf(task), ...instructionsOf(task)]
  const facts = await factsOfTask(task, [], characterLimitOf(llmProvider))
  const summary = compactHistory({
    older,
    recent,
    room,
    workspacePath,
    notes,
    record,
    instructions,
    facts: facts.filter((fact) => !instructions.includes(fact)),
    files: [...(files.size > 0 ? files : state.memory.fileReadCache)].map(([path, { content }]) => ({
      path,
      content,
    })),
  })
  const shorter = [messages[0]!, summary, ...recent]
  if ((await sizeWithImages(shorter)) > size * 0.9) return { ...state, triedTokens: size }
  stream.emitOperation(`🗜️ 上下文压缩：历史 ${messages.length} 条消息已精简，释放 token 空间`)
  turn?.compact(shorter)
  const forgottenCalls = hasNews(state, notes) ? state.records.length : state.forgottenCalls
  return saveProgress(
    { ...state, earlier: shorter, messages: [], isCompacted: true, triedTokens: 0, forgottenCalls },
    run,
  )
}

/**
 * Whether there were new notes or useful calls since the last compaction. Otherwise, the model only repeats calls whose
 * results it forgets again.
 */
function hasNews({ records, forgottenCalls, earlier }: LoopState, notes: string): boolean {
  if (notes && notes !== earlier[1]?.notes) return true
  return records.some((call, at) => at >= forgottenCalls && !makesNoProgress(call, records.slice(0, at)))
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
