import type { LLMMessage } from '../../models/request/types'
import { guideOf } from './guideOf'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

/** The brief stands behind the standing rules. Where the work stands is told last, if at all, and not when the loop has just said what to do. */
export function requestOf(state: LoopState, run: LoopRun): LLMMessage[] {
  const { earlier, messages } = state
  const [rules, ...talk] = earlier
  const conversation: LLMMessage[] = [
    ...(rules ? [rules] : []),
    { role: 'system', content: run.brief },
    ...talk,
    ...messages,
  ]
  const guide = messages.at(-1)?.role === 'user' ? '' : guideOf(state, run)
  return guide ? [...conversation, { role: 'system', content: guide }] : conversation
}
