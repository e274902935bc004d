import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { isRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { awaitToolApproval } from '../task/approvals'
import type { HumanDecisionManager } from '../task/decisions'
import { requestStepConfirmation } from '../task/questions'
import { registerStepAbort } from '../task/runningTasks'
import { untilStopped } from '../task/untilStopped'
import type { AgentState } from '../task/state'
import type { StreamingManager } from '../task/stream'
import { smartJsonParse } from '../answers/json'
import type { TaskToolRegistry } from '../task/registryView'
import type { ToolCall } from '../../models/request/types'
import type { ToolArgs, ToolResult } from '../../tools/registry/types'
import { outputFolderOf } from '../../workspace/folders/outputFolder'
import { answerText } from './answerText'
import { isDestructive } from './deletionGuard'
import { folderAfter } from './folderAfter'
import { tellFileChange } from './fileChange'
import { withToolTimeout } from './toolTimeout'

export interface ToolCallSurroundings {
  state: AgentState
  toolRegistry: TaskToolRegistry
  stream: StreamingManager
  decisionMgr: HumanDecisionManager | undefined
  signal: AbortSignal
  /** Where the last command ended. */
  currentCwd?: string
}

interface ExecutedCall {
  /** What the model is told. */
  answer: string
  /** Absent when the call did not run. */
  record?: ToolExecutionRecord
  /** The page hears of a changed file while the work goes on. */
  tellingOfChange?: Promise<void>
}

/** Runs one tool call: the user's consent where it is needed, the tool, and word of it to the page. */
export async function executeToolCall(call: ToolCall, around: ToolCallSurroundings): Promise<ExecutedCall> {
  const { toolRegistry, stream } = around
  const { name } = call.function
  const read = readArguments(call)
  if (!read) {
    const answer =
      '参数不是完整的 JSON，工具没有执行。如果内容太长被截断，请分几次写入：先 file-write 第一部分，再 file-append 其余部分。'
    stream.emitToolCall(name, {}, answer, call.id, 'error')
    return { answer }
  }
  const args = toolRegistry.normalizeArgs(name, read)
  const { workspacePath } = around.state
  stream.emitToolCall(name, args, undefined, call.id, undefined, undefined, workspacePath)
  const refusal = await askUser(call, args, around)
  if (refusal) {
    stream.emitToolCall(name, args, refusal.answer, call.id, refusal.status)
    return { answer: refusal.answer }
  }
  return run(call, args, around)
}

function readArguments(call: ToolCall): ToolArgs | undefined {
  if (!call.function.arguments.trim()) return {}
  const parsed = smartJsonParse(call.function.arguments)
  return parsed.success && isRecord(parsed.data) ? parsed.data : undefined
}

/** Why the call must not run; nothing when it may. */
async function askUser(
  call: ToolCall,
  args: ToolArgs,
  { state, decisionMgr, currentCwd }: ToolCallSurroundings,
): Promise<{ answer: string; status: string } | undefined> {
  const { name } = call.function
  if (isDestructive(name, args, { ...state, currentCwd })) {
    const isAllowed = await awaitToolApproval({
      taskId: state.taskId,
      toolCallId: call.id,
      toolName: name,
      args,
      isDestructive: true,
    })
    const what = String(args.command ?? args.path ?? '').slice(0, 120)
    if (!isAllowed)
      return {
        answer: `⛔ 破坏性删除命令未获确认，已跳过（如需执行请手动运行）：${what}`,
        status: 'rejected',
      }
  }
  if (!state.stepByStepMode || !decisionMgr) return undefined
  const answer = await requestStepConfirmation(decisionMgr, '执行工具调用', name, args)
  if (!answer.confirmed) return { answer: `⏭️ 用户跳过了步骤: [${name}]`, status: 'skipped_by_user' }
  if (!('modified' in answer)) return undefined
  const wish = answer.choiceText || '请参考修改意见'
  return {
    answer: `[用户修改参数] 用户希望对 ${name} 的调用进行调整: "${wish}"。请根据用户的修改意见重新组织参数并重新调用。`,
    status: 'user_modified',
  }
}

async function run(
  call: ToolCall,
  args: ToolArgs,
  { state, toolRegistry, stream, signal, currentCwd }: ToolCallSurroundings,
): Promise<ExecutedCall> {
  const { name } = call.function
  const skip = new AbortController()
  const stepSignal = AbortSignal.any([signal, skip.signal])
  registerStepAbort(state.taskId, () => skip.abort())
  const context = {
    ...contextOf(state),
    currentCwd,
    onProgress: (text: string) => stream.emitOperation(`📄 ${text}`, { toolName: name }),
  }
  const tellOfChange = (result: ToolResult) =>
    tellFileChange(stream, { taskId: state.taskId, toolName: name, toolCallId: call.id, result })
  const timestamp = Date.now()
  const work = withToolTimeout(name, stepSignal, async (signal) =>
    toolRegistry.executeTool(name, args, { ...context, signal }),
  )
  let result: ToolResult
  try {
    result = (await untilStopped(work, stepSignal)) ?? { success: false, error: '用户跳过了这个步骤' }
  } catch (error) {
    result = { success: false, error: messageOf(error) }
  } finally {
    registerStepAbort(state.taskId)
  }
  const duration = Date.now() - timestamp
  if (stepSignal.aborted) void work.then(tellOfChange).catch(() => {}) // a file may have been written just then
  signal.throwIfAborted()
  const answer = answerText(result)
  const success = isSuccess(result)
  const finalCwd = success && name === 'shell-exec' ? folderAfter(args, context) : undefined
  const status = skip.signal.aborted ? 'skipped-by-user' : success ? 'success' : 'error'
  const { _backupId: backupId, created } = typeof result === 'string' ? {} : result
  stream.emitToolCall(name, args, answer || '（没有输出）', call.id, status, backupId)
  return {
    answer,
    record: {
      name,
      args,
      result: answer,
      success,
      duration,
      timestamp,
      ...(finalCwd && { finalCwd }),
      ...(created === true && { beforeContent: null }),
    },
    tellingOfChange: tellOfChange(result),
  }
}

function contextOf(state: AgentState) {
  const { workspacePath, allowedPaths, conversationId, taskId } = state
  return {
    workspacePath,
    allowedPaths,
    conversationId,
    taskId,
    ...(workspacePath && { outputDir: outputFolderOf(workspacePath) }),
  }
}

function isSuccess(result: ToolResult): boolean {
  return typeof result === 'string' || (result.success !== false && !result.error && !result.exitCode)
}
