import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage, ToolCall } from '../../models/request/types'
import { executeToolCall, type ToolCallSurroundings } from './executeToolCall'
import type { ToolLoopState } from './ToolLoopState'

export interface ToolCallBatch extends Omit<ToolCallSurroundings, 'currentCwd'> {
  toolCalls: ToolCall[]
  loopState: ToolLoopState
  /** The round of the loop, from 0. */
  iteration: number
  /** Hears of each call as soon as it is answered, in their order: what was done must not be done again after a crash. */
  onAnswer?: (message: LLMMessage, record?: ToolExecutionRecord) => void
}

export interface ToolCallBatchResult {
  /** One for each call, in their order. */
  toolMessages: LLMMessage[]
  /** What the model is told besides, as the user's messages. */
  hintMessages: string[]
  /** Those of the calls that ran. */
  toolRecords: ToolExecutionRecord[]
  batchHasError: boolean
  /** The page hears of changed files while the work goes on. */
  tellingOfChanges: Promise<void>
}

const keptCalls = 10

/** Runs the tool calls of one answer of the model. */
export async function executeToolCalls(batch: ToolCallBatch): Promise<ToolCallBatchResult> {
  const { toolCalls, loopState, iteration, earlierCalls = [], onAnswer } = batch
  const toolMessages: LLMMessage[] = []
  const toolRecords: ToolExecutionRecord[] = []
  const tellings: (Promise<void> | undefined)[] = []
  for (const call of toolCalls) {
    const { answer, record, tellingOfChange } = await executeToolCall(call, {
      ...batch,
      currentCwd: loopState.currentCwd,
      earlierCalls: [...earlierCalls, ...toolRecords],
    })
    tellings.push(tellingOfChange)
    const message: LLMMessage = { role: 'tool', tool_call_id: call.id, content: answer }
    toolMessages.push(message)
    if (record) toolRecords.push(record)
    if (record) remember(record, loopState, iteration)
    onAnswer?.(message, record)
  }
  return {
    toolMessages,
    hintMessages: [],
    toolRecords,
    batchHasError: toolRecords.some(({ success }) => !success),
    tellingOfChanges: Promise.all(tellings).then(() => {}),
  }
}

function remember(record: ToolExecutionRecord, loopState: ToolLoopState, iteration: number): void {
  const { name, args, success, result, finalCwd } = record
  const call = { name, iteration, success, signature: JSON.stringify(args), args }
  loopState.recentToolCalls = [...loopState.recentToolCalls, call].slice(-keptCalls)
  loopState.stuckReported = false
  loopState.currentCwd = finalCwd ?? loopState.currentCwd
  if (!success) loopState.errorHistory.push(`[${iteration}:${name}] ${result}`)
}
