import { textOf } from '../../../models/request/messageContent'
import type { ToolCall } from '../../../models/request/types'
import { TASK_INCOMPLETE_TOOL } from '../../../tools/registry/toolNames'
import { readArguments } from '../../calls/arguments/readArguments'
import { answerIsEmpty, callsFailed, changesMissed } from '../../prompts/closingMessages'
import { closingRecord } from '../../work/declaration'
import { actionsOf } from '../../work/evidence'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { reportMissedChanges } from './reportMissedChanges'

interface ClosingCall {
  call: ToolCall
  /** Whether another call of the same answer has failed. */
  hasFailures: boolean
}

/** Ends the turn after a call of a closing tool, unless the model must first be told about failures. */
export function closeByCall(before: LoopState, { call, hasFailures }: ClosingCall, run: LoopRun): LoopState {
  const { name } = call.function
  const answered = (state: LoopState, content: string) =>
    withMessage(state, { role: 'tool', tool_call_id: call.id, content })
  const close = (state: LoopState): LoopState => {
    const record = closingRecord({ name, args: readArguments(call).args })
    const message = { role: 'tool' as const, tool_call_id: call.id, content: record.result }
    return { ...withMessage(state, message, record), isClosed: true }
  }
  // A model that declares its work incomplete isn't asked to continue.
  if (name === TASK_INCOMPLETE_TOOL) return close(before)
  if (hasFailures) return answered(before, callsFailed)
  const { state, missed } = reportMissedChanges(before, run)
  if (missed.length > 0) return answered(state, changesMissed(missed))
  if (hasNoResult(state, run) && !state.givenHints.includes(answerIsEmpty))
    return { ...answered(state, answerIsEmpty), givenHints: [...state.givenHints, answerIsEmpty] }
  return close(state)
}

/** Whether the model has neither written an answer nor changed anything. */
function hasNoResult({ messages, records }: LoopState, { task }: LoopRun): boolean {
  const hasSpoken = messages.some((message) => message.role === 'assistant' && textOf(message).trim())
  return !hasSpoken && actionsOf([...task.toolExecutions, ...records]).length === 0
}
