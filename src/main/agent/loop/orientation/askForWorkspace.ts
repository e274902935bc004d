import type { ToolCall } from '../../../models/request/types'
import { readArguments } from '../../calls/arguments/readArguments'
import { runningTask } from '../../task/runningTasks'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'

/**
 * Asks the user for a workspace, if the task has started without one and a call needs it to access files or run
 * commands.
 */
export async function withWorkspace(state: LoopState, calls: ToolCall[], run: LoopRun): Promise<LoopState> {
  const { task } = run
  const ask = runningTask(task.taskId)?.askForWorkspace
  if (task.workspacePath || state.workspacePath || !ask) return state
  if (!calls.some((call) => needsFolder(call, run))) return state
  const workspacePath = await ask()
  run.signal.throwIfAborted()
  return { ...state, workspacePath }
}

function needsFolder(call: ToolCall, { toolRegistry }: LoopRun): boolean {
  const { name } = call.function
  const tool = toolRegistry.getTool(name)
  if (!tool) return false
  const args = toolRegistry.normalizeArgs(name, readArguments(call).args)
  const { reads, writes, deletes, canWriteAnything } = tool.effects(args, {})
  return canWriteAnything || reads.length + writes.length + deletes.length > 0
}
