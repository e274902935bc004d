import { ModelError } from '../../../models/request/ModelError'
import { runningTask } from '../../task/runningTasks'
import { keep, type LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { compactWhenFull } from './compactWhenFull'

/** A shorter conversation takes the place of one that leaves too little room for the next request. */
export async function makeRoom(state: LoopState, run: LoopRun): Promise<LoopState> {
  if (state.continuations > 0) return state // the text that was cut off is to be joined
  const { task, toolRegistry, llmProvider, stream } = run
  const messages = [...state.earlier, ...state.messages]
  const shorter = await compactWhenFull({
    messages,
    triedMessages: state.triedMessages,
    round: state.round,
    tools: toolRegistry.getToolDefinitions(),
    llmProvider,
    task,
    records: [...task.toolExecutions, ...state.records],
    files: state.memory.fileReadCache,
  })
  if (!shorter) return state
  if (shorter === messages) return { ...state, triedMessages: messages.length }
  state.memory.shownRelatives.clear() // the model no longer sees them
  stream.emitOperation(`🗜️ 上下文压缩：历史 ${shorter.length} 条消息已精简，释放 token 空间`)
  runningTask(task.taskId)?.turn?.compact(shorter)
  return keep({ ...state, earlier: shorter, messages: [], isCompacted: true, triedMessages: 0 }, run)
}

/** A request that the service has refused as too long tells how much it takes. Throws when nothing can give way. */
export async function makeRoomAfter(refusal: unknown, state: LoopState, run: LoopRun): Promise<LoopState> {
  const isTooLong = refusal instanceof ModelError && refusal.failure === 'length'
  const shorter = isTooLong ? await makeRoom(state, run) : state
  if (shorter.earlier === state.earlier) throw refusal
  return shorter
}
