import { isRecord, type JsonRecord } from '../../../shared/record'
import { smartJsonParse } from './json'

export interface ParsedToolCall {
  name: string
  args: Record<string, unknown>
}

/** The tool calls that a text ends with. */
export interface WrittenCalls {
  /** Where the first one begins. */
  start: number
  /** Empty when the text breaks off in a call. */
  calls: ParsedToolCall[]
}

/** Some models lose the first half of the key. */
export const envelopeKeys = ['tool_calls', 'toolcalls', 'tool_call', 'function_call', '_calls', '_call']
const argumentKeys = ['parameters', 'args', 'arguments']

/** The calls that a value stands for: an envelope of calls, a list of them, or one. */
export function callsOf(value: unknown): ParsedToolCall[] {
  if (Array.isArray(value)) return value.flatMap(callsOf)
  if (!isRecord(value)) return []
  const envelope = envelopeKeys.map((key) => value[key]).find((content) => typeof content === 'object')
  if (envelope) return [envelope].flat().flatMap(enclosedCall)
  return isRecord(value.function) ? enclosedCall(value) : singleCall(value)
}

function enclosedCall(item: unknown): ParsedToolCall[] {
  if (!isRecord(item)) return []
  const call = isRecord(item.function) ? item.function : item
  const name = call.name ?? call.tool ?? call.toolName
  return typeof name === 'string' && name ? [{ name, args: argsOf(givenArguments(call)) }] : []
}

/**
 * An object of its own. One with a plain `name` is a call only when it has arguments too: a
 * package.json that an answer shows has a name as well.
 */
function singleCall(value: JsonRecord): ParsedToolCall[] {
  const given = givenArguments(value)
  const key = ['tool', 'toolName', 'name'].find((key) => typeof value[key] === 'string' && value[key] !== '')
  if (!key || (key === 'name' && given === undefined && Object.keys(value).length > 1)) return []
  const name = value[key] as string
  if (given !== undefined) return [{ name, args: argsOf(given) }]
  const { [key]: _name, ...args } = value
  return [{ name, args }]
}

function givenArguments(call: JsonRecord): unknown {
  return argumentKeys.map((key) => call[key]).find((given) => isRecord(given) || typeof given === 'string')
}

/** Text that is no JSON is passed on as it is, so that the tool refuses it and says why. */
function argsOf(given: unknown): JsonRecord {
  if (isRecord(given)) return given
  if (typeof given !== 'string' || given.trim() === '') return {}
  const answer = smartJsonParse(given)
  return answer.success && isRecord(answer.data) ? answer.data : { raw: given }
}
