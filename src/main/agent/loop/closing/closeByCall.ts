import { textOf } from '../../../models/request/messageContent'
import type { ToolCall } from '../../../models/request/types'
import { TASK_INCOMPLETE_TOOL } from '../../../tools/registry/toolNames'
import { readArguments } from '../../calls/arguments/readArguments'
import { answerIsEmpty, callsFailed, problemsFound, resultsUnseen } from '../../prompts/closingMessages'
import { closingRecord } from '../../outcome/declaration'
import { actionsOf } from '../../outcome/evidence'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { reportProblems } from './reportProblems'

interface ClosingCall {
  call: ToolCall
  /** Whether another call of the same answer has failed. */
  hasFailures: boolean
  /** Whether another call of the same answer has only read something, which the model hasn't seen yet. */
  hasLooked: boolean
}

/** Ends the turn after a call of a closing tool, unless the model must first be told about failures. */
export async function closeByCall(
  before: LoopState,
  { call, hasFailures, hasLooked }: ClosingCall,
  run: LoopRun,
): Promise<LoopState> {
  const { name } = call.function
  const answered = (state: LoopState, content: string) =>
    withMessage(state, { role: 'tool', tool_call_id: call.id, content })
  const close = (state: LoopState): LoopState => {
    const record = closingRecord({ name, args: readArguments(call).args })
    const message = { role: 'tool' as const, tool_call_id: call.id, content: record.result }
    return { ...withMessage(state, message, record), isClosed: true }
  }
  const askOnce = (state: LoopState, hint: string): LoopState => ({
    ...answered(state, hint),
    givenHints: [...state.givenHints, hint],
  })
  if (hasLooked && !before.givenHints.includes(resultsUnseen)) return askOnce(before, resultsUnseen)
  // A model that declares its work incomplete isn't asked to continue.
  if (name === TASK_INCOMPLETE_TOOL) return close(before)
  if (hasFailures) return answered(before, callsFailed)
  const { state, problems } = await reportProblems(before, run)
  if (problems.length > 0) return answered(state, problemsFound(problems))
  if (hasNoResult(state, run) && !state.givenHints.includes(answerIsEmpty))
    return askOnce(state, answerIsEmpty)
  return close(state)
}

/** Whether the model has neither written an answer nor changed anything. */
function hasNoResult({ messages, records }: LoopState, { task }: LoopRun): boolean {
  const hasSpoken = messages.some((message) => message.role === 'assistant' && textOf(message).trim())
  return !hasSpoken && actionsOf([...task.toolExecutions, ...records]).length === 0
}
