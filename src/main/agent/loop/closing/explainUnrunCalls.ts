import { callsWereText } from '../../prompts/closingMessages'
import type { ModelAnswer } from '../askModel'
import { type LoopState, withMessage } from '../LoopState'

/** Whether the model must be told that the calls in its text were not run. It is told once in a turn. */
export const mustExplainUnrunCalls = ({ givenHints, isClosed }: LoopState, { hasUnrunCalls }: ModelAnswer) =>
  hasUnrunCalls === true && !isClosed && !givenHints.includes(callsWereText)

export function explainUnrunCalls(state: LoopState): LoopState {
  const told = withMessage(state, { role: 'user', content: callsWereText })
  return { ...told, givenHints: [...state.givenHints, callsWereText], awaitsClosing: false }
}
