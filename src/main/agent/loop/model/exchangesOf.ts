import { textOf } from '../../../models/request/messageContent'
import type { Exchange, LLMMessage } from '../../../models/request/types'
import { CLOSING_TOOLS } from '../../../tools/registry/toolNames'
import { lastAnswer } from '../../task/state/dialog'

/**
 * Returns what the user has said in these messages, and what came of it. Messages of the program are left out, because
 * they are obsolete. `next` is the message after them.
 */
export function exchangesOf(messages: LLMMessage[], next?: LLMMessage): Exchange[] {
  const parts: LLMMessage[][] = []
  for (const message of messages)
    if (parts.length === 0 || message.summary || saidIn(message).length > 0) parts.push([message])
    else parts.at(-1)!.push(message)
  const isOngoing = !next || saidIn(next).length === 0
  return parts.flatMap((part, at) => {
    const isOver = !isOngoing || at < parts.length - 1
    const known = knownIn(part[0]!)
    return [...known.slice(0, -1), continued(known.at(-1)!, part, isOver)]
  })
}

/** Returns the exchanges of a message, of which the last one may continue. */
function knownIn(message: LLMMessage): Exchange[] {
  const { summary, exchanges } = message
  // An earlier version of the program has stored what came of all messages together.
  return exchanges ?? (summary ? [summary, { said: [], done: [] }] : [{ said: saidIn(message), done: [] }])
}

/** Adds further work to an exchange. Once the model has answered, only its answer is kept. */
function continued({ said, done, changed = [] }: Exchange, work: LLMMessage[], isOver: boolean): Exchange {
  const spoken = work.filter(
    (message) => message.role === 'assistant' && !message.isAside && textOf(message).trim(),
  )
  const answer = isOver && endsWork(spoken.at(-1)) ? lastAnswer(work) : ''
  return {
    said,
    done: answer ? [answer.trim()] : [...done, ...spoken.map((message) => textOf(message).trim())],
    changed: [...new Set([...changed, ...work.flatMap(({ changed = [] }) => changed)])],
  }
}

/** Whether the model has ended its work with this message, and wasn't interrupted. */
function endsWork(message?: LLMMessage): boolean {
  if (!message || message.isBrokenOff) return false
  const calls = message.tool_calls ?? []
  return calls.length === 0 || calls.some((call) => CLOSING_TOOLS.has(call.function.name))
}

/** Returns the user's text after what had changed before it and the paths of attached images. */
function saidIn({ said = '', news, images = [] }: LLMMessage): string[] {
  const places = images.length > 0 && `（附图：${images.map(({ path }) => path).join('、')}）`
  return [news && `（${news}）`, places, said.trim()].filter((text): text is string => !!text)
}
