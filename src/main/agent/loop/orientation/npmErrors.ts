import type { LLMMessage } from '../../../models/request/types'
import { textOf } from '../../../models/request/messageContent'
import { extractJsonParseError, type JsonParseErrorInfo } from '../../../tools/files/extractJsonParseError'

const npmError = /npm error|EJSONPARSE|Bad control character|JSON\.parse|Invalid package\.json|\.npm\/_logs/i
const parseError =
  /npm error|JSONParseError|Bad control character|Invalid package\.json|EJSONPARSE|JSON\.parse/i

/** The npm and JSON errors that the goal and the user's messages quote; nothing when there are none. */
export function collectNpmErrorContext(messages: LLMMessage[], goal: string): string | undefined {
  const said = messages.filter(({ role }) => role === 'user').map(textOf)
  const errors = new Set([goal, ...said].filter((text) => npmError.test(text)))
  return errors.size > 0 ? [...errors].join('\n') : undefined
}

/** The newest error in the messages that says where a JSON file can't be parsed. */
export function findLatestJsonParseError(
  messages: LLMMessage[],
): { text: string; info: JsonParseErrorInfo } | undefined {
  for (const message of messages.toReversed()) {
    const text = textOf(message)
    const info = parseError.test(text) ? extractJsonParseError(text) : undefined
    if (info) return { text, info }
  }
  return undefined
}
