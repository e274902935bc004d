/*
 * Turns the outcome of a finished call into a message for the page, an answer for the model and a
 * record of what the call did to files. The result is judged first, since an invalid written file
 * makes a failure of a reported success, and texts, status and record build on that verdict.
 * Written files and deferred page notices gather in the trace that the batch shares. Updating the
 * memory needs the finished record and therefore comes last. A call without a result is handled
 * apart and isn't judged.
 */
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { isSuccess } from '../../../tools/registry/isSuccess'
import type { ToolResult, ToolResultRecord } from '../../../tools/registry/types'
import { pageTaskId } from '../../task/runningTasks'
import type { BatchEnvironment } from '../BatchEnvironment'
import { remarkOnNewFile } from '../../project/namedFiles'
import { relatedFiles } from '../hints/relatedFiles'
import { sendFileChange } from '../page/fileChange'
import { sendFileProgress } from '../page/sendFileProgress'
import { readOnlyFlag, type PreparedCall, sendCall } from '../PreparedCall'
import type { CallOutcome } from '../runCall'
import { findSuspiciousChanges } from '../validation/findSuspiciousChanges'
import { remainingErrors } from '../validation/newFileErrors'
import { describeOfficeErrors } from '../validation/describeOfficeErrors'
import type { CallReport } from './reportRefusal'
import { resultText, maxReadLength } from './resultText'
import { editFailureGuide } from './editFailure'
import { afterRestoring, fieldsOf, type Judgement, judgeResult } from './judgeResult'
import { missedChange } from './missedChange'
import { rememberCall } from './rememberCall'
import { withChangedFiles } from './withChangedFiles'

/** Evaluates the outcome of a call, sends it to the page, and returns the result for the model and the record. */
export async function reportOutcome(
  call: PreparedCall,
  outcome: CallOutcome,
  env: BatchEnvironment,
): Promise<CallReport> {
  const { result } = outcome
  if (result === undefined) return reportSkipped(call, outcome, env)
  const { stream, task, trace } = env
  const ended = { ...outcome, result }
  const judgement = await judgeResult(call, result, env)
  const { success, write, fault } = judgement
  const { shown, answer } = await textsFor(call, ended, judgement, env)
  const { isRefused, _backupId: backupId } = fieldsOf(result)
  if (success) sendFileProgress(stream, call.effects.writes, 'done')
  sendCall(call, env, {
    result: shown || '（没有输出）',
    status: success ? 'success' : isRefused ? 'rejected' : 'error',
    backupId: fault?.isUndone ? undefined : backupId,
  })
  // An undone write has left no change, so it is neither traced nor announced. For other calls the
  // notice is only queued here as a closure; whoever holds the trace decides when to send it.
  if (!fault?.isUndone) {
    if (write) trace.writes.push(write)
    const place = { taskId: pageTaskId(task.taskId), toolName: call.name, toolCallId: call.id }
    trace.unreported.push({ path: write?.path, send: () => sendFileChange(stream, place, result) })
  }
  const record = {
    ...recordOf(call, ended, judgement),
    result: answer,
    ...readOnlyFlag(call),
  }
  // The raw outcome supplies the read times, the record the final verdict and the changed files.
  // Passing the record earlier isn't possible, because it contains the answer.
  await rememberCall(call, outcome, record, env)
  return { answer: record.result, success, record }
}

type Ended = CallOutcome & { result: ToolResult }

/** Returns the texts of a result for the page and for the model. */
async function textsFor(
  call: PreparedCall,
  outcome: Ended,
  { success, write, fault }: Judgement,
  env: BatchEnvironment,
): Promise<{ shown: string; answer: string }> {
  const { trackedFiles } = outcome
  const result = withChangedFiles(call, outcome)
  // A fault replaces the tool's own text, and the related files are then not even looked up.
  const shown = fault?.error ?? resultText(await withRelatedFiles(result, call, env), call)
  // This asks the original result, because any field added by `withChangedFiles` would keep
  // `problemOf` from finding the error alone.
  const problem = fault ? undefined : problemOf(outcome.result)
  // The guide raises the failure count of the file as a side effect, so a second call here would
  // show the file content after one failure instead of two. Faulty writes don't raise the count.
  const guide = success || fault ? '' : await editFailureGuide(call, env)
  const flaws = success ? await describeOfficeErrors(trackedFiles) : ''
  // Remarks wait for the last write to a file in the batch, because an earlier state may be
  // unfinished.
  const isDone = success && write && !env.isWrittenAgain(write.path)
  const earlier = [...env.task.toolExecutions, ...env.earlierCalls]
  const remarks = isDone
    ? [...(await remainingErrors(write.path, earlier)), ...(await findSuspiciousChanges(write))]
    : []
  const remark = remarks.length > 0 ? `\n\n已写入。请留意：${remarks.join('；')}。` : ''
  const { goal, workspacePath } = env.task
  const isNew = isDone && fieldsOf(result).created === true
  const namesakes = isNew && workspacePath ? await remarkOnNewFile(write.path, goal, workspacePath) : ''
  // The short error line below replaces the full text, which would drop the note about changed
  // files. It is therefore appended again.
  const changes = trackedFiles.length > 0 ? `\n${String(fieldsOf(result).note ?? '')}` : '' // a failed call may have some
  const message = problem === undefined ? shown : `❌ ${call.name} 执行失败：${problem}${changes}`
  return { shown, answer: message + guide + flaws + remark + (namesakes && `\n\n${namesakes}`) }
}

function recordOf(
  call: PreparedCall,
  {
    result,
    duration,
    timestamp,
    trackedFiles,
    addedFiles,
    movedFiles,
    changeIds: trackedIds,
    isAllTracked,
    finalCwd,
    refusedPath,
    isBlocked,
    beforeContent,
  }: Ended,
  { success, fault }: Judgement,
): Omit<ToolExecutionRecord, 'result'> {
  const { name, args, tool, effects } = call
  const { created, _backupId: backupId, _isUnchanged: isUnchanged, isRefused } = fieldsOf(result)
  // The call passes as successful although the result carries an exit code from before a pipe; the
  // record keeps this apart from a plain success.
  const hidesFailure = success && fieldsOf(result).exitCodeBeforePipe !== undefined
  const documents = success && tool?.makesDocuments ? documentsOf(fieldsOf(result)) : []
  // A failed command may still have changed files.
  const isWritten = !isUnchanged && (success || (fault && !fault.isUndone))
  // A write that left the file as it was counts as no change: with writes [a] and `_isUnchanged`
  // set, this is empty even on success.
  const written = isWritten ? [...effects.writes, ...effects.deletes] : []
  const changedFiles = [...new Set([...written, ...trackedFiles])]
  // The backup of an undone write is dropped, since there is nothing left to revert. Tracked
  // changes keep their ids in either case.
  const changeIds = [...(backupId && !fault?.isUndone ? [backupId] : []), ...trackedIds]
  // What a command such as `mv` has done shows in the changed files.
  const isFileChange = success && effects.onlyChangesFiles && isAllTracked
  const hasEffects = effects.canWriteAnything || effects.usesNetwork || effects.mustRunInOrder
  // A command whose work shows completely in tracked file changes doesn't count as run, and
  // neither does a refused call.
  const hasRun = !isRefused && !isFileChange && hasEffects
  // A failed call that still wrote its files has missed nothing, so only failures without written
  // files are examined.
  const missed = success || written.length > 0 ? undefined : missedChange({ ...call, hasRun: true })
  const before = created === true ? null : beforeContent
  // `ran` is "partly" only if the call could write anything and not all of it was tracked; a call
  // that merely uses the network gets "seen". A write without a change, or a file command that
  // touched no file, is marked as a look.
  return {
    name,
    args,
    success,
    duration,
    timestamp: fault?.isUndone ? afterRestoring() : timestamp,
    ...(finalCwd && { finalCwd }),
    ...(refusedPath && { refusedPath }),
    ...(isBlocked && { isBlocked }),
    ...withoutEmpty({ changedFiles, addedFiles, movedFiles, changeIds, documents }),
    ...(hasRun && { ran: isAllTracked || !effects.canWriteAnything ? 'seen' : 'partly' }),
    ...(hidesFailure && { hidesFailure }),
    ...((isUnchanged || (isFileChange && trackedFiles.length === 0)) && { isLook: true }),
    ...(before !== undefined && { beforeContent: before }),
    ...(missed && { missed }),
  }
}

type FileLists = Pick<
  ToolExecutionRecord,
  'changedFiles' | 'addedFiles' | 'movedFiles' | 'changeIds' | 'documents'
>

/**
 * Dropping empty lists matters beyond tidiness: `rememberCall` takes a present `changedFiles` on a
 * failed call as proof of changes, and would clear the count of failed edits for an empty one.
 */
const withoutEmpty = (lists: FileLists): FileLists =>
  Object.fromEntries(Object.entries(lists).filter(([, list]) => list && list.length > 0))

/**
 * The filter removes a missing path as well as entries that aren't strings: no path and files
 * ['a.docx', 3] give ['a.docx'].
 */
const documentsOf = ({ path, files }: Partial<ToolResultRecord>): string[] =>
  [path, ...(Array.isArray(files) ? files : [])].filter((file) => typeof file === 'string')

/** Adds related files to the result if the model has read a whole file, because it may be going to change it. */
async function withRelatedFiles(
  result: ToolResult,
  { tool, effects }: PreparedCall,
  env: BatchEnvironment,
): Promise<ToolResult> {
  if (typeof result === 'string' || !tool?.showsFiles || !isSuccess(result)) return result
  const isWhole = result.startLine === 1 && result.endLine === result.totalLines && !result.nextOffset
  if (!isWhole) return result
  const { length } = JSON.stringify(result.content ?? '')
  const left = maxReadLength - JSON.stringify(result, null, 2).length
  // The preview may be no longer than the file text itself, nor exceed the space left. With 3000
  // characters of content and 10,000 left, the room is 2800.
  const room = Math.min(length, left) - 200 // space for the headings
  const [file] = effects.reads
  // Only the first file read is used; if there is none, the result goes back unchanged.
  const dependencyPreview = file && (await relatedFiles(file, env, room))
  return dependencyPreview ? { ...result, dependencyPreview } : result
}

/** Returns the result of a skipped call. Files that it has already changed are recorded. */
function reportSkipped(call: PreparedCall, outcome: CallOutcome, env: BatchEnvironment): CallReport {
  env.trace.isSkipped = true
  const { name, args } = call
  const { duration, timestamp, trackedFiles: changedFiles, addedFiles, movedFiles, changeIds } = outcome
  const what = typeof args.command === 'string' ? args.command : name
  const answer = `⚡ 用户跳过了此命令（${what}）。
请自行决定后续如何处理：不要重复执行被跳过的命令，可换用更快的方案、跳过该依赖/步骤，或直接继续后续工作。`
  sendCall(call, env, { result: answer, status: 'skipped-by-user' })
  // A skipped call without changed files leaves no record, only the answer.
  if (changedFiles.length === 0) return { answer, success: false }
  const record = { name, args, result: answer, success: false, duration, timestamp }
  const files = withoutEmpty({ changedFiles, addedFiles, movedFiles, changeIds })
  return { answer, success: false, record: { ...record, ...files } }
}

/** Returns the error message if the result contains nothing else. */
function problemOf(result: ToolResult): string | undefined {
  if (typeof result === 'string') return undefined
  // What remains after removing `success` and `error` decides: one more field, such as `stdout`,
  // and the full text is kept for the model.
  const { success: _, error, ...more } = result
  return error && Object.keys(more).length === 0 ? error : undefined
}
