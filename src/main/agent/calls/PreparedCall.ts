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
import { correctArguments } from './arguments/correctArguments'
import { readArguments } from './arguments/readArguments'
import type { CallMemory } from './CallMemory'

/** The services and data that the calls of a batch share. */
export interface CallEnvironment {
  task: AgentState
  memory: CallMemory
  toolRegistry: TaskToolRegistry
  /** Used to correct invalid arguments. */
  llmProvider: LLMProvider
  stream: StreamingManager
  decisionMgr: HumanDecisionManager | undefined
  signal: AbortSignal
  /** Pending notifications of the page about changed files. */
  pendingUpdates: Promise<void>[]
  /** The earlier calls of the run, followed by those of the batch. */
  earlierCalls: readonly ToolExecutionRecord[]
}

/** A parsed tool call. It is parsed only once, so that guards, records and the tool use the same arguments. */
export interface ReadCall {
  id: string
  name: string
  args: ToolArgs
  /** False if the call was cut off. Then `args` contains only its complete fields. */
  isWhole: boolean
  /** Undefined if no tool has this name. The registry then rejects the call. */
  tool: BaseTool | undefined
}

/** A parsed call with its context and its expected effects. */
export interface PreparedCall extends ReadCall {
  context: ToolContext
  effects: CallEffects
}

/** Returns the record's `isLook` flag for a call that only reads. */
export const readOnlyFlag = ({ tool, effects }: PreparedCall): { isLook?: true } =>
  tool?.onlyReads || effects.isReadOnlyCommand ? { isLook: true } : {}

export async function readCall(call: ToolCall, env: CallEnvironment): Promise<ReadCall> {
  const { toolRegistry: registry } = env
  const { name } = call.function
  const { args, isWhole } = readArguments(call)
  const read = {
    id: call.id,
    name,
    args: registry.normalizeArgs(name, args),
    isWhole,
    tool: registry.getTool(name),
  }
  return isWhole ? { ...read, args: await correctArguments(read, env) } : read
}

/**
 * Adds context and effects to a call. They depend on the working directory after the last command, so this must happen
 * right before the call runs.
 */
export function prepareCall(call: ReadCall, env: CallEnvironment): PreparedCall {
  const context = contextOf(env)
  return { ...call, context, effects: call.tool?.effects(call.args, context) ?? NO_EFFECTS }
}

function contextOf({ task, memory, earlierCalls }: CallEnvironment): ToolContext {
  const { workspacePath, allowedPaths, conversationId, taskId } = task
  const running = runningTask(taskId)
  return {
    workspacePath,
    allowedPaths,
    askedFolders: running?.askedFolders,
    permissions: running?.permissions,
    knownFiles: running?.turn?.knownFiles,
    recordFolder: running?.record?.folder,
    conversationId,
    taskId: pageTaskId(taskId), // changes by all roles of a team can be undone together
    currentCwd: memory.currentCwd,
    // Includes the calls from before the task was sent back for repairs.
    earlierCalls: [...task.toolExecutions, ...earlierCalls],
    ...(workspacePath && { outputDir: outputFolderOf(workspacePath) }),
  }
}

/** Sends a call, or its result, to the page. */
export function sendCall(
  { id, name, args, tool }: ReadCall,
  { stream }: CallEnvironment,
  more: Partial<AgentStepMetadata>,
): void {
  const { display, onlyReads = false } = tool ?? {}
  stream.emitToolCall({ id, name, display, onlyReads, args: knownArguments(tool, args), ...more })
}
