/*
 * Takes one tool call from its raw arguments to the answer for the model and the record of the
 * work. Cut-off arguments, a refused consent and a step that the user skips or wants changed end
 * the call before the tool runs; of these, only cut-off arguments leave a record. Otherwise `run`
 * notes the declared effects, lets `execute` wait for the tool, and combines both into the record.
 * Errors of the tool and a skipped step come back as failed results, whereas stopping the task
 * throws out of `run`.
 */
import type { AgentStepMetadata } from '../../../shared/agent/events'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { messageOf } from '../../../shared/result'
import { awaitToolApproval } from '../task/questions/approvals'
import type { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { requestStepConfirmation } from '../task/questions/questions'
import { registerStepAbort, runningTask } from '../task/runningTasks'
import { untilStopped } from '../task/untilStopped'
import type { AgentState } from '../task/state/AgentState'
import type { StreamingManager } from '../task/stream/StreamingManager'
import type { TaskToolRegistry } from '../toolset/registryView'
import type { ToolCall } from '../../models/request/types'
import { NO_EFFECTS, type BaseTool } from '../../tools/registry/BaseTool'
import type { ToolArgs, ToolContext, ToolResult } from '../../tools/registry/types'
import { outputFolderOf } from '../../workspace/folders/outputFolder'
import { answerText } from './answerText'
import type { TrackedChanges } from '../../workspace/history/ChangeTracker'
import { tellFileChange, tellTrackedChanges } from './fileChange'
import { tellFileProgress } from './tellFileProgress'
import { LiveOutput } from './LiveOutput'
import { callTitle } from './callTitle'
import { missedChange } from './missedChange'
import { readArguments } from './readArguments'
import { withToolTimeout } from './withToolTimeout'

export interface ToolCallSurroundings {
  state: AgentState
  toolRegistry: TaskToolRegistry
  stream: StreamingManager
  decisionMgr: HumanDecisionManager | undefined
  /**
   * Stops the whole task. Skipping a single step has its own controller in `execute`.
   */
  signal: AbortSignal
  /** Where the last command ended. */
  currentCwd?: string
  earlierCalls?: readonly ToolExecutionRecord[]
}

interface ExecutedCall {
  /** What the model is told. */
  answer: string
  /** Absent when the user did not let the call run. */
  record?: ToolExecutionRecord
  /** The page hears of a changed file while the work goes on. */
  tellingOfChange?: Promise<void>
}

/** A call with all that is known of it before it runs. */
interface ReadyCall {
  id: string
  name: string
  args: ToolArgs
  /** Nothing for a name that no tool has: the registry refuses the call. */
  tool: BaseTool | undefined
  context: ToolContext
  /**
   * Sends the step again under the same id with more fields, so the page can update the entry that
   * it already shows.
   */
  tell(more: Partial<AgentStepMetadata>): void
}

/** Runs one tool call: the user's consent where it is needed, the tool, and word of it to the page. */
export async function executeToolCall(call: ToolCall, around: ToolCallSurroundings): Promise<ExecutedCall> {
  const { toolRegistry, stream, state } = around
  const { id } = call
  const { name } = call.function
  const tool = toolRegistry.getTool(name)
  const read = readArguments(call)
  // Normalized before anything else uses them, so that consent, effects and the tool all judge the
  // same values.
  const args = toolRegistry.normalizeArgs(name, read.args)
  const step = { id, name, display: tool?.display, args: knownArguments(tool, args) }
  // Sent before the arguments are checked, so a call that is refused or cut off also has an entry
  // to which its result can be added.
  stream.emitToolCall({ ...step, cwd: state.workspacePath })
  const ready: ReadyCall = {
    id,
    name,
    args,
    tool,
    context: contextOf(around),
    tell: (more) => stream.emitToolCall({ ...step, ...more }),
  }
  // Must come before the questions: the user would otherwise be asked to approve arguments of
  // which a part is missing.
  if (!read.isWhole) return refuseBroken(ready)
  const refusal = await askUser(ready, around)
  if (!refusal) return run(ready, around)
  ready.tell({ result: refusal.answer, status: refusal.status })
  return { answer: refusal.answer }
}

/** The user is shown only what the tool reads: a model may add a harmless command to a deletion. */
function knownArguments(tool: BaseTool | undefined, args: ToolArgs): ToolArgs {
  const known = tool?.inputSchema.properties ?? {}
  // A schema without properties says nothing about what the tool reads, so nothing is held back.
  if (Object.keys(known).length === 0) return args
  // `Object.hasOwn` keeps an argument named `constructor` from passing as known just because each
  // object inherits one.
  return Object.fromEntries(Object.entries(args).filter(([name]) => Object.hasOwn(known, name)))
}

/** A call that broke off never ran; what it was to do is still to be done. */
function refuseBroken(call: ReadyCall): ExecutedCall {
  const { name, args } = call
  const result =
    '参数不是完整的 JSON，工具没有执行。如果内容太长被截断，请分几次写入：先 file-write 第一部分，再 file-append 其余部分。'
  call.tell({ result, status: 'error' })
  const missed = missedChange({ ...call, hasRun: false })
  const time = { duration: 0, timestamp: Date.now() }
  return { answer: result, record: { name, args, result, success: false, missed, ...time } }
}

function contextOf({ state, currentCwd, earlierCalls }: ToolCallSurroundings): ToolContext {
  const { goal, workspacePath, allowedPaths, conversationId, taskId } = state
  return {
    goal,
    workspacePath,
    allowedPaths,
    askedFolders: runningTask(taskId)?.askedFolders,
    conversationId,
    taskId,
    currentCwd,
    earlierCalls,
    ...(workspacePath && { outputDir: outputFolderOf(workspacePath) }),
  }
}

/** Why the call must not run; nothing when it may. */
async function askUser(
  { id, name, args, tool, context }: ReadyCall,
  { state, decisionMgr }: ToolCallSurroundings,
): Promise<{ answer: string; status: string } | undefined> {
  // Consent comes before the step question, so a refused call isn't asked about twice. In step
  // mode, an approved call still has to pass the second question.
  const consent = await tool?.consentFor(args, context)
  if (consent) {
    const { taskId } = state
    const approval = { ...consent, taskId, toolCallId: id, toolName: name, args }
    if (!(await awaitToolApproval(approval))) {
      const what = consent.subject.slice(0, 120)
      const answer = consent.isDestructive
        ? `⛔ 破坏性删除命令未获确认，已跳过（如需执行请手动运行）：${what}`
        : `用户拒绝了工具 ${name} 的调用`
      return { answer, status: 'rejected' }
    }
  }
  if (!state.stepByStepMode || !decisionMgr) return undefined
  const answer = await requestStepConfirmation(decisionMgr, '执行工具调用', name, knownArguments(tool, args))
  if (!answer.confirmed) return { answer: `⏭️ 用户跳过了步骤: [${name}]`, status: 'skipped_by_user' }
  // The key alone counts, whatever its value. A confirmed answer that has it doesn't run the call:
  // the model gets the user's wish and has to call again.
  if (!('modified' in answer)) return undefined
  const wish = answer.choiceText || '请参考修改意见'
  return {
    answer: `[用户修改参数] 用户希望对 ${name} 的调用进行调整: "${wish}"。请根据用户的修改意见重新组织参数并重新调用。`,
    status: 'user_modified',
  }
}

async function run(call: ReadyCall, around: ToolCallSurroundings): Promise<ExecutedCall> {
  const { id, name, args, tool, context } = call
  const { state, stream, signal } = around
  // The declared effects are read from the arguments before the run; a name without a tool has
  // none.
  const { writes, deletes } = tool?.effects(args, context) ?? NO_EFFECTS
  const place = { taskId: state.taskId, toolName: name, toolCallId: id }
  const tellOfChange = (result: ToolResult) => tellFileChange(stream, place, result)
  const tracked: string[] = []
  const tellings: Promise<void>[] = []
  // May be called several times during a run. The paths are collected at once, and a failure to
  // show them is only logged, so it can't make `tellingOfChange` fail.
  const onChanges = (found: TrackedChanges) => {
    tracked.push(...found.changes.map(({ path }) => path))
    const telling = tellTrackedChanges(stream, place, found)
    tellings.push(telling.catch((error) => console.warn('[Agent] 无法显示命令的改动:', error)))
  }
  tellFileProgress(stream, writes, 'generating')
  stream.emitStatus('executing', `🛠️ 正在${callTitle(name, tool, args, context)}`)
  let finalCwd: string | undefined
  // The last folder reported wins, and it enters the record only if the call succeeds.
  const onFolder = (folder: string) => (finalCwd = folder)
  const timestamp = Date.now()
  const given = { ...context, onChanges, onFolder }
  const { result, isSkipped, late } = await execute({ ...call, context: given }, around)
  const duration = Date.now() - timestamp
  // Has to stand before the next line, which throws when the task was stopped; a late change would
  // then go untold. The `catch` also keeps a late failure from becoming an unhandled rejection.
  void late?.then(tellOfChange).catch(() => {}) // a file may have been written just then
  // A stopped task ends here without a record. A skipped step passes, since it aborts only the
  // signal of the step.
  signal.throwIfAborted()
  const answer = answerText(result)
  const success = isSuccess(result)
  if (success) tellFileProgress(stream, writes, 'done')
  const { path, created, _backupId: backupId } = typeof result === 'string' ? {} : result
  // The skip is checked first, because a skipped step usually has a failed result as well and
  // would show as an error.
  const status = isSkipped ? 'skipped-by-user' : success ? 'success' : 'error'
  call.tell({ result: answer || '（没有输出）', status, backupId })
  // A command that has failed may have changed files before.
  const changedFiles = [...new Set([...(success ? [...writes, ...deletes] : []), ...tracked])]
  // A step that the user skipped isn't missed work, so it isn't noted as still to be done.
  const missed = success || isSkipped ? undefined : missedChange({ ...call, hasRun: true })
  return {
    answer,
    record: {
      name,
      args,
      result: answer,
      success,
      duration,
      timestamp,
      ...(success && finalCwd && { finalCwd }),
      ...(changedFiles.length > 0 && { changedFiles }),
      ...(success && tool?.makesDocuments && path && { document: path }),
      ...(created === true && { beforeContent: null }),
      ...(missed && { missed }),
    },
    tellingOfChange: Promise.all([tellOfChange(result), ...tellings]).then(() => {}),
  }
}

/** Runs the tool within its time, until the task is stopped or the user skips the step. */
async function execute({ id, name, args, tool, context }: ReadyCall, around: ToolCallSurroundings) {
  const { state, toolRegistry, stream, signal } = around
  const skip = new AbortController()
  // Aborts on either cause, while `skip.signal` alone still tells afterwards whether it was the
  // user who skipped.
  const stepSignal = AbortSignal.any([signal, skip.signal])
  registerStepAbort(state.taskId, () => skip.abort())
  const onProgress = (text: string) => stream.emitOperation(`📄 ${text}`, { toolName: name })
  const output = new LiveOutput((lines) => stream.emitToolOutput(id, lines))
  // The parameter hides the outer `signal` on purpose of use: the tool must get the signal that it
  // is called with here, not the one of the task.
  const call = (signal: AbortSignal) =>
    toolRegistry.executeTool(name, args, { ...context, onProgress, onOutput: output.add, signal })
  // The time limit depends on the tool, so an unknown name goes straight to the registry, whose
  // refusal becomes the result.
  const work = tool ? withToolTimeout(tool, stepSignal, call) : call(stepSignal)
  let result: ToolResult
  try {
    // When the wait ends without a result, this failure takes its place. After a stop of the whole
    // task the text goes unused, because `run` throws.
    result = (await untilStopped(work, stepSignal)) ?? { success: false, error: '用户跳过了这个步骤' }
  } catch (error) {
    result = { success: false, error: messageOf(error) }
  } finally {
    // Runs after errors and skips too, so output held back until then isn't lost.
    output.flush()
    registerStepAbort(state.taskId)
  }
  /** What still comes of a call that nobody waits for. */
  const late = stepSignal.aborted ? work : undefined
  return { result, isSkipped: skip.signal.aborted, late }
}

function isSuccess(result: ToolResult): boolean {
  // A plain string is always a success. An object fails through `success: false`, a non-empty
  // `error` or an exit code other than 0, so `{ exitCode: 1 }` fails even without an error text,
  // and `{ exitCode: 0 }` passes without `success`.
  return typeof result === 'string' || (result.success !== false && !result.error && !result.exitCode)
}
