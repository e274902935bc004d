import type { AgentStepMetadata } from '../../../shared/agent/events'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMProvider, ToolCall } from '../../models/request/types'
import { type BaseTool, NO_EFFECTS } from '../../tools/registry/BaseTool'
import { knownArguments } from '../../tools/consent/questionAbout'
import type { CallEffects, ToolArgs, ToolContext } from '../../tools/registry/types'
import { outputFolderOf } from '../../workspace/folders/outputFolder'
import type { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { pageTaskId, runningTask } from '../task/runningTasks'
import type { AgentState } from '../task/state/AgentState'
import type { StreamingManager } from '../task/stream/StreamingManager'
import type { TaskToolRegistry } from '../toolset/registryView'
import { mendArguments } from './arguments/mendArguments'
import { readArguments } from './arguments/readArguments'
import type { CallMemory } from './CallMemory'

/** What the calls of a batch have around them. */
export interface CallSurroundings {
  task: AgentState
  memory: CallMemory
  toolRegistry: TaskToolRegistry
  /** Mends arguments that a tool can't take. */
  llmProvider: LLMProvider
  stream: StreamingManager
  decisionMgr: HumanDecisionManager | undefined
  signal: AbortSignal
  /** The page hears of changed files while the work goes on. */
  tellings: Promise<void>[]
  /** Those of the run, and then of the batch. */
  earlierCalls: readonly ToolExecutionRecord[]
}

/** A call as the model wrote it, read once: guards, records and tool see the same arguments. */
export interface ReadCall {
  id: string
  name: string
  args: ToolArgs
  /** False for a call that broke off: `args` holds what had come whole by then. */
  isWhole: boolean
  /** Nothing for a name that no tool has: the registry refuses the call. */
  tool: BaseTool | undefined
}

/** A call with all that is known of it before it runs. */
export interface PreparedCall extends ReadCall {
  context: ToolContext
  effects: CallEffects
}

/** For the record of a call that changes, makes and runs nothing. */
export const lookOf = ({ tool, effects }: PreparedCall): { isLook?: true } =>
  tool?.onlyReads || effects.isReadOnlyCommand ? { isLook: true } : {}

export async function readCall(call: ToolCall, around: CallSurroundings): Promise<ReadCall> {
  const { toolRegistry: registry } = around
  const { name } = call.function
  const { args, isWhole } = readArguments(call)
  const read = {
    id: call.id,
    name,
    args: registry.normalizeArgs(name, args),
    isWhole,
    tool: registry.getTool(name),
  }
  return isWhole ? { ...read, args: await mendArguments(read, around) } : read
}

/** What a call means depends on the folder in which the last command has ended. */
export function prepareCall(call: ReadCall, around: CallSurroundings): PreparedCall {
  const context = contextOf(around)
  return { ...call, context, effects: call.tool?.effects(call.args, context) ?? NO_EFFECTS }
}

function contextOf({ task, memory, earlierCalls }: CallSurroundings): ToolContext {
  const { workspacePath, allowedPaths, conversationId, taskId } = task
  return {
    workspacePath,
    allowedPaths,
    askedFolders: runningTask(taskId)?.askedFolders,
    permissions: runningTask(taskId)?.permissions,
    conversationId,
    taskId: pageTaskId(taskId), // what several do for the user is undone as one
    currentCwd: memory.currentCwd,
    // What the task made before it was sent back is its own, too.
    earlierCalls: [...task.toolExecutions, ...earlierCalls],
    ...(workspacePath && { outputDir: outputFolderOf(workspacePath) }),
  }
}

/** Tells the page of a call, or with a result what came of it. */
export function tellCall(
  { id, name, args, tool }: ReadCall,
  { stream }: CallSurroundings,
  more: Partial<AgentStepMetadata>,
): void {
  const { display, onlyReads = false } = tool ?? {}
  stream.emitToolCall({ id, name, display, onlyReads, args: knownArguments(tool, args), ...more })
}
