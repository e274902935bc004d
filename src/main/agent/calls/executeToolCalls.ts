import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { characterLimitOf } from '../../models/request/characterLimitOf'
import type { LLMMessage, ToolCall } from '../../models/request/types'
import { admitCall } from './guards/admitCall'
import { type BatchEnvironment, type BatchTrace, sendChanges } from './BatchEnvironment'
import { reportOutcome } from './results/reportOutcome'
import { reportRefusal, type CallReport, notStarted } from './results/reportRefusal'
import { afterRestoring, judgeWrites } from './results/judgeResult'
import type { Refusal } from './guards/Guard'
import { type CallEnvironment, type PreparedCall, prepareCall, readCall, sendCall } from './PreparedCall'
import { hintsOf } from './hints/hintsOf'
import { commandPlaceOf } from '../../tools/commands/commandPlaceOf'
import type { CallOutcome } from './runCall'
import { runStage } from './runStage'
import { takeStage } from './takeStage'

interface ToolCallBatch extends CallEnvironment {
  toolCalls: ToolCall[]
  /**
   * Called with the result of each call, in order and as soon as it is available, so that nothing is repeated after a
   * crash.
   */
  onResult: (message: LLMMessage, record?: ToolExecutionRecord) => void
}

interface ToolCallBatchResult {
  /** Whether a call has failed or was refused. */
  hasFailures: boolean
  /** Additional hints for the model, to be sent as user messages. */
  hints: string[]
}

/**
 * Runs the tool calls of one answer. Calls run in parallel where the result is the same as running them one after
 * another.
 */
export async function executeToolCalls(batch: ToolCallBatch): Promise<ToolCallBatchResult> {
  const { toolCalls, signal } = batch
  const waiting = await Promise.all(toolCalls.map((call) => readCall(call, batch)))
  const trace: BatchTrace = {
    writes: [],
    unchecked: new Map(),
    unreported: [],
    reads: new Set(waiting.flatMap((call) => prepareCall(call, batch).effects.reads)),
    roomForRelatedFiles: Math.min(8000, characterLimitOf(batch.llmProvider) / 8), // the model can read further files itself
    isSkipped: false,
  }
  const records: ToolExecutionRecord[] = []
  let hasFailures = false
  while (waiting.length > 0) {
    const env: BatchEnvironment = {
      ...batch,
      trace,
      earlierCalls: [...batch.earlierCalls, ...records],
      isWrittenAgain: (path) =>
        waiting.some((call) => prepareCall(call, batch).effects.writes.includes(path)),
    }
    const stage = takeStage(waiting, (call) => prepareCall(call, env))
    const refusals = await admitCalls(stage, env)
    const admitted = stage.filter((call) => !refusals.has(call))
    const outcomes = await runStage(admitted, env)
    for (const call of stage) {
      const end = refusals.get(call) ?? outcomes.get(call)
      if (!end && signal.aborted) continue // the call was aborted by the stop
      const answered = await reportCall(call, end ?? notStarted, env)
      const { answer, said, success, record } = answered.success
        ? answered
        : await withEarlierError(answered, call, env)
      sendChanges(env)
      const message: LLMMessage = {
        role: 'tool',
        tool_call_id: call.id,
        content: answer,
        ...(said && { said }),
      }
      batch.onResult(message, record)
      if (record) records.push(record)
      hasFailures ||= !success
    }
    if (signal.aborted) {
      trace.unchecked.clear() // those edits won't be reverted any more
      sendChanges(env)
      signal.throwIfAborted()
    }
  }
  return { hasFailures, hints: hintsOf({ ...batch, trace }) }
}

/**
 * Checks earlier writes to the same file, which were to be checked together with this failed call and may be incomplete
 * without it.
 */
async function withEarlierError(
  answered: CallReport,
  call: PreparedCall,
  env: BatchEnvironment,
): Promise<CallReport> {
  const { answer, said, record } = answered
  const [path] = call.effects.writes
  const fault = path && (await judgeWrites(path, env))
  if (!fault) return answered
  return {
    answer: `${answer}\n\n前面对这个文件的修改也没有通过检查：${fault.error}`,
    said,
    success: false,
    ...(record && { record: { ...record, timestamp: afterRestoring() } }),
  }
}

/** Checks whether the calls may run, one at a time, because the user can answer only one question at a time. */
async function admitCalls(stage: PreparedCall[], env: BatchEnvironment): Promise<Map<PreparedCall, Refusal>> {
  const refusals = new Map<PreparedCall, Refusal>()
  for (const call of stage) {
    const { args, context, tool } = call
    const folder = typeof args.command === 'string' ? commandPlaceOf(args, context).folder : undefined
    const toolPurpose = tool?.purposeOf(args)
    sendCall(call, env, { cwd: env.task.workspacePath, folder, toolPurpose })
    const refusal = env.trace.isSkipped ? notStarted : await admitCall(call, env)
    if (env.signal.aborted) break // the question was closed by a stop, not answered
    if (refusal) refusals.set(call, refusal)
  }
  return refusals
}

const reportCall = (call: PreparedCall, end: Refusal | CallOutcome, env: BatchEnvironment) =>
  'timestamp' in end ? reportOutcome(call, end, env) : reportRefusal(call, end, env)
