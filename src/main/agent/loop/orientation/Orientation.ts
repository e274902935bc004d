import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import type { LoopState } from '../LoopState'

/** What a run knows of where the project lies in which it works. */
export interface Orientation {
  /** Where the project really lies, once that was found. */
  projectRoot?: string
  /** How often a model was asked for it. */
  rootResolveAttempts: number
  hasGivenUp: boolean
  /** "<file>:<position>" of the JSON errors that were explained. */
  jsonHintKeys: readonly string[]
}

export const noOrientation: Orientation = { rootResolveAttempts: 0, hasGivenUp: false, jsonHintKeys: [] }

/** What has come since the last request: the answer and the results of its calls; at first the whole conversation. */
export function newMessages({ round, earlier, messages }: LoopState): LLMMessage[] {
  const answer = messages.findLastIndex(({ role }) => role === 'assistant')
  return round === 0 ? [...earlier, ...messages] : messages.slice(Math.max(answer, 0))
}

const speakers = { user: 'human', assistant: 'ai', system: 'system', tool: 'tool' }

export function conversationText({ earlier, messages }: LoopState): string {
  return [...earlier, ...messages]
    .map((message) => `${speakers[message.role]}: ${textOf(message)}`)
    .join('\n')
}
