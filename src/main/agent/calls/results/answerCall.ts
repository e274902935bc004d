import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { ToolResult } from '../../../tools/registry/types'
import { answerText, longestRead } from './answerText'
import { onlyAsks } from '../../../../shared/goals/onlyAsks'
import { relatedFiles } from '../hints/relatedFiles'
import { withPathNote } from '../arguments/correctPath'
import { editFailureGuide } from './editFailure'
import { tellFileChange } from '../page/fileChange'
import { pageTaskId } from '../../task/runningTasks'
import type { Refusal } from '../guards/Guard'
import { missedChange } from './missedChange'
import { type CallSurroundings, type PreparedCall, tellCall } from '../PreparedCall'
import { onlyLooked } from './onlyLooked'
import { rememberCall } from './rememberCall'
import { type CallOutcome, isSuccess } from '../runStage'
import { tellFileProgress } from '../page/tellFileProgress'
import { checkWrites, type FailedWrites } from '../validation/checkWrites'
import type { WrittenFile } from '../validation/checkWrittenFile'
import { officeVerdicts } from '../validation/officeVerdicts'

export interface CallAnswer {
  /** What the model is told. */
  answer: string
  /** Whether the model has what it wanted. */
  success: boolean
  /** Absent for a call that did nothing and had nothing to do. */
  record?: ToolExecutionRecord
}

/** Tells page and model why a call has not run. What it was to change is still to be done, unless the user refused it. */
export function answerRefusal(call: PreparedCall, refusal: Refusal, around: CallSurroundings): CallAnswer {
  const { answer, status, notice, isAnswered: success = false } = refusal
  if (notice) around.stream.emitOperation(notice)
  tellCall(call, around, { result: answer, status })
  const isByUser = ['rejected', 'skipped_by_user', 'user_modified'].includes(status)
  const missed = isByUser ? undefined : missedChange({ ...call, hasRun: false })
  if (!missed || (call.isWhole && !missed.files)) return { answer, success }
  const { name, args, isWhole } = call
  const record = { name, args, result: answer, success: false, duration: 0, timestamp: Date.now() }
  // Only what broke off has to be written to the very same file.
  return { answer, success, record: { ...record, missed: isWhole ? {} : missed } }
}

/** The calls behind one that the user skipped. */
export const notBegun: Refusal = {
  kind: 'refuse',
  status: 'skipped-by-user',
  answer: '⏭️ 没有执行：用户跳过了排在它前面的操作。仍然需要它时，请重新调用。',
}

/** What a batch has brought about until now. */
export interface BatchTrace {
  /** Those that went well. */
  writes: WrittenFile[]
  /** Commands that changed the project's packages though nobody asked for it. */
  pollutingCalls: number
  /** How much the model may still be shown of files that it has not asked for. */
  roomForRelatives: number
  /** The user has skipped a call: what stands behind it does not begin. */
  isSkipped: boolean
  /** The page hears of changed files while the work goes on. */
  tellings: Promise<unknown>[]
}

export interface BatchSurroundings extends CallSurroundings {
  trace: BatchTrace
  /** Whether a later call of the batch writes the file. */
  isWrittenAgain(path: string): boolean
}

/** Reads what came of a call that has run, tells page and model, and remembers it. */
export async function answerOutcome(
  call: PreparedCall,
  outcome: CallOutcome,
  around: BatchSurroundings,
): Promise<CallAnswer> {
  const { name, args, tool, effects } = call
  const { result, duration, timestamp, trackedFiles, finalCwd, beforeContent } = outcome
  if (result === undefined) return answerSkipped(call, outcome, around)
  const { path, created, isRefused, _backupId: backupId } = typeof result === 'string' ? {} : result
  const hasWritten = effects.writes.length > 0 && isSuccess(result)
  const write = hasWritten && path && backupId ? writeOf(call, path, backupId) : undefined
  const fault = write && (await findFault(write, around))
  const success = isSuccess(result) && !fault
  const shown = fault?.error ?? answerText(await withRelatives(result, call, around), call)
  const problem = fault ? undefined : problemOf(result)
  const guide = success || fault ? '' : await editFailureGuide(call, problem ?? shown, around)
  const flaws = success ? await officeVerdicts(trackedFiles, around.task.docSubType) : ''
  const answer = (problem === undefined ? shown : `❌ ${name} 执行失败：${problem}`) + guide + flaws
  if (success) tellFileProgress(around.stream, effects.writes, 'done')
  tellCall(call, around, {
    result: shown || '（没有输出）',
    status: success ? 'success' : isRefused ? 'rejected' : 'error',
    backupId: fault?.isUndone ? undefined : backupId,
  })
  // A command that has failed may have changed files before.
  const written = success || (fault && !fault.isUndone) ? [...effects.writes, ...effects.deletes] : []
  const changedFiles = [...new Set([...written, ...trackedFiles])]
  const missed = success || written.length > 0 ? undefined : missedChange({ ...call, hasRun: true })
  const before = created === true ? null : beforeContent
  const record: ToolExecutionRecord = {
    ...{ name, args, success, duration, timestamp },
    result: withPathNote(answer, call),
    ...(success && finalCwd && { finalCwd }),
    ...(changedFiles.length > 0 && { changedFiles }),
    ...(success && tool?.makesDocuments && path && { document: path }),
    ...(before !== undefined && { beforeContent: before }),
    ...(onlyLooked(call, around.task.goal) && { isLook: true }),
    ...(missed && { missed }),
  }
  if (write && written.length > 0) around.trace.writes.push(write)
  if (!fault?.isUndone) {
    const place = { taskId: pageTaskId(around.task.taskId), toolName: name, toolCallId: call.id }
    around.trace.tellings.push(tellFileChange(around.stream, place, result))
  }
  around.trace.tellings.push(outcome.tellingOfChanges)
  if (outcome.isPolluting) around.trace.pollutingCalls++
  await rememberCall(call, outcome, record, around)
  return { answer: record.result, success, record }
}

function writeOf({ args }: PreparedCall, path: string, backupId: string): WrittenFile {
  // A tool that gets the whole text gets nothing but that and the path.
  return { path, backupId, isEdit: typeof args.content !== 'string' || Object.keys(args).length > 2 }
}

/** A file is judged once the batch is done with it; one that is written in parts, when its task is done. */
async function findFault(write: WrittenFile, around: BatchSurroundings): Promise<FailedWrites | undefined> {
  const { path } = write
  if (around.isWrittenAgain(path)) return undefined
  if (around.earlierCalls.some(({ missed }) => missed?.files?.includes(path))) return undefined
  const fault = await checkWrites([...around.trace.writes.filter((earlier) => earlier.path === path), write])
  for (const notice of fault?.notices ?? []) around.stream.emitOperation(notice)
  return fault
}

/** Whoever reads a whole file may be about to change it, and must know what hangs together with it. */
async function withRelatives(
  result: ToolResult,
  { tool, effects }: PreparedCall,
  around: BatchSurroundings,
): Promise<ToolResult> {
  if (typeof result === 'string' || !tool?.showsFiles || !isSuccess(result)) return result
  const isWhole = result.startLine === 1 && result.endLine === result.totalLines && !result.nextOffset
  if (!isWhole || onlyAsks(around.task.goal)) return result
  const room = longestRead - JSON.stringify(result, null, 2).length - 500 // the headings
  const [dependencyPreview] = await relatedFiles(effects.reads, around, room)
  return dependencyPreview ? { ...result, dependencyPreview } : result
}

/** What a skipped command had changed by then stays changed. */
function answerSkipped(call: PreparedCall, outcome: CallOutcome, around: BatchSurroundings): CallAnswer {
  around.trace.isSkipped = true
  around.trace.tellings.push(outcome.tellingOfChanges)
  const { name, args } = call
  const { duration, timestamp, trackedFiles: changedFiles } = outcome
  const what = typeof args.command === 'string' ? args.command : name
  const answer = `⚡ 用户跳过了此命令（${what}）。
请自行决定后续如何处理：不要重复执行被跳过的命令，可换用更快的方案、跳过该依赖/步骤，或直接继续后续工作。`
  tellCall(call, around, { result: answer, status: 'skipped-by-user' })
  if (changedFiles.length === 0) return { answer, success: false }
  const record = { name, args, result: answer, success: false, duration, timestamp, changedFiles }
  return { answer, success: false, record }
}

/** The error alone, where the result says nothing else. */
function problemOf(result: ToolResult): string | undefined {
  if (typeof result === 'string') return undefined
  const { success: _, error, ...more } = result
  return error && Object.keys(more).length === 0 ? error : undefined
}
