/*
 * Turns the outcome of a finished call into a message for the page, an answer for the model and a
 * record. The judgement comes first, because a check of the written file can turn a reported
 * success into a failure, and status, wording and record all depend on it. The shared trace of the
 * batch collects written files and deferred page notices on the way. The memory is updated last,
 * since it reads the finished record. A call without a result takes a separate short path with no
 * judgement.
 */
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { isSuccess } from '../../../tools/registry/isSuccess'
import type { ToolResult } from '../../../tools/registry/types'
import { pageTaskId } from '../../task/runningTasks'
import type { BatchSurroundings } from '../BatchSurroundings'
import { relatedFiles } from '../hints/relatedFiles'
import { tellFileChange } from '../page/fileChange'
import { tellFileProgress } from '../page/tellFileProgress'
import { lookOf, type PreparedCall, tellCall } from '../PreparedCall'
import type { CallOutcome } from '../runCall'
import { findOddities } from '../validation/findOddities'
import { officeVerdicts } from '../validation/officeVerdicts'
import type { CallAnswer } from './answerRefusal'
import { answerText, longestRead } from './answerText'
import { editFailureGuide } from './editFailure'
import { afterRestoring, fieldsOf, type Judgement, judgeResult } from './judgeResult'
import { missedChange } from './missedChange'
import { rememberCall } from './rememberCall'

/** Evaluates the outcome of a call, sends it to the page, and returns the result for the model and the record. */
export async function answerOutcome(
  call: PreparedCall,
  outcome: CallOutcome,
  around: BatchSurroundings,
): Promise<CallAnswer> {
  const { result } = outcome
  if (result === undefined) return answerSkipped(call, outcome, around)
  const { stream, task, trace } = around
  const ended = { ...outcome, result }
  const judgement = await judgeResult(call, result, around)
  const { success, write, fault } = judgement
  const { shown, answer } = await wordsFor(call, ended, judgement, around)
  const { isRefused, _backupId: backupId } = fieldsOf(result)
  if (success) tellFileProgress(stream, call.effects.writes, 'done')
  // The placeholder for empty output goes to the page only; the model's answer is built
  // separately. A refusal is looked for only after success is ruled out.
  tellCall(call, around, {
    result: shown || '（没有输出）',
    status: success ? 'success' : isRefused ? 'rejected' : 'error',
    backupId: fault?.isUndone ? undefined : backupId,
  })
  // After an undone write the file is back in its old state, so there is neither a write to trace
  // nor a change to announce. Otherwise the notice is queued as a closure, with an undefined path
  // if the call wrote no judged file.
  if (!fault?.isUndone) {
    if (write) trace.writes.push(write)
    const place = { taskId: pageTaskId(task.taskId), toolName: call.name, toolCallId: call.id }
    trace.untold.push({ path: write?.path, tell: () => tellFileChange(stream, place, result) })
  }
  const record = {
    ...recordOf(call, ended, judgement),
    result: answer,
    ...lookOf(call),
  }
  await rememberCall(call, outcome, record, around)
  return { answer: record.result, success, record }
}

type Ended = CallOutcome & { result: ToolResult }

/** Returns the texts of a result for the page and for the model. */
async function wordsFor(
  call: PreparedCall,
  { result, trackedFiles }: Ended,
  { success, write, fault }: Judgement,
  around: BatchSurroundings,
): Promise<{ shown: string; answer: string }> {
  const shown = fault?.error ?? answerText(await withRelatives(result, call, around), call)
  const problem = fault ? undefined : problemOf(result)
  // This call also counts the failure, so it must run just once per failed edit. The first failure
  // of a file yields an empty text, the second its current content. Faults found by the file check
  // aren't counted.
  const guide = success || fault ? '' : await editFailureGuide(call, around)
  const flaws = success ? await officeVerdicts(trackedFiles) : ''
  // While a later call of the batch will still write the same file, its content is provisional, so
  // the search for oddities waits for the last write.
  const isDone = success && write && !around.isWrittenAgain(write.path)
  const oddities = isDone ? await findOddities(write) : []
  const remark = oddities.length > 0 ? `\n\n已写入。请留意：${oddities.join('；')}。` : ''
  // `{ success: false, error: 'x' }` becomes one line that ends in "x". If the result also has,
  // say, `stdout`, `problem` is undefined and the full text stays, so no output is lost.
  const told = problem === undefined ? shown : `❌ ${call.name} 执行失败：${problem}`
  return { shown, answer: told + guide + flaws + remark }
}

function recordOf(
  call: PreparedCall,
  {
    result,
    duration,
    timestamp,
    trackedFiles,
    addedFiles,
    finalCwd,
    refusedPath,
    isBlocked,
    beforeContent,
  }: Ended,
  { success, fault }: Judgement,
): Omit<ToolExecutionRecord, 'result'> {
  const { name, args, tool, effects } = call
  const { path, created } = fieldsOf(result)
  // A failed command may still have changed files.
  const written = success || (fault && !fault.isUndone) ? [...effects.writes, ...effects.deletes] : []
  // Both lists can name the same file: written [a] and tracked [a, b] give [a, b].
  const changedFiles = [...new Set([...written, ...trackedFiles])]
  const missed = success || written.length > 0 ? undefined : missedChange({ ...call, hasRun: true })
  // Null records that the file didn't exist before the call. Undefined means that no earlier
  // content is known, and the field is then left out.
  const before = created === true ? null : beforeContent
  // Empty lists must be left out. `rememberCall` stops early for a failed call without
  // `changedFiles`; an empty array would pass that test and reset the count of failed edits.
  return {
    ...{ name, args, success, duration },
    timestamp: fault?.isUndone ? afterRestoring() : timestamp,
    ...(finalCwd && { finalCwd }),
    ...(refusedPath && { refusedPath }),
    ...(isBlocked && { isBlocked }),
    ...(changedFiles.length > 0 && { changedFiles }),
    ...(addedFiles.length > 0 && { addedFiles }),
    ...(success && tool?.makesDocuments && path && { document: path }),
    ...(before !== undefined && { beforeContent: before }),
    ...(missed && { missed }),
  }
}

/** Adds related files to the result if the model has read a whole file, because it may be going to change it. */
async function withRelatives(
  result: ToolResult,
  { tool, effects }: PreparedCall,
  around: BatchSurroundings,
): Promise<ToolResult> {
  if (typeof result === 'string' || !tool?.showsFiles || !isSuccess(result)) return result
  const isWhole = result.startLine === 1 && result.endLine === result.totalLines && !result.nextOffset
  if (!isWhole) return result
  // The preview gets what the result leaves free: if its indented JSON has 3000 characters, the
  // room is `longestRead` minus 3500.
  const room = longestRead - JSON.stringify(result, null, 2).length - 500 // space for the headings
  const [file] = effects.reads
  const dependencyPreview = file && (await relatedFiles(file, around, room))
  return dependencyPreview ? { ...result, dependencyPreview } : result
}

/** Returns the result of a skipped call. Files that it has already changed are recorded. */
function answerSkipped(call: PreparedCall, outcome: CallOutcome, around: BatchSurroundings): CallAnswer {
  around.trace.isSkipped = true
  const { name, args } = call
  const { duration, timestamp, trackedFiles: changedFiles } = outcome
  const what = typeof args.command === 'string' ? args.command : name
  const answer = `⚡ 用户跳过了此命令（${what}）。
请自行决定后续如何处理：不要重复执行被跳过的命令，可换用更快的方案、跳过该依赖/步骤，或直接继续后续工作。`
  tellCall(call, around, { result: answer, status: 'skipped-by-user' })
  // With no changed files there is nothing to record, so the caller gets only the answer.
  if (changedFiles.length === 0) return { answer, success: false }
  const record = { name, args, result: answer, success: false, duration, timestamp, changedFiles }
  return { answer, success: false, record }
}

/** Returns the error message if the result contains nothing else. */
function problemOf(result: ToolResult): string | undefined {
  if (typeof result === 'string') return undefined
  // `success` is set aside because it says nothing beyond the error. An empty error text counts as
  // no error.
  const { success: _, error, ...more } = result
  return error && Object.keys(more).length === 0 ? error : undefined
}
