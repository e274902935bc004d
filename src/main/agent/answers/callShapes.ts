import { isRecord, type JsonRecord } from '../../../shared/record'
import { smartJsonParse } from './json'

export interface ParsedToolCall {
  name: string
  args: Record<string, unknown>
}

/** Tool calls that a model wrote as text at the end of its answer. */
export interface WrittenCalls {
  /** The index at which the first call begins. */
  start: number
  /** Empty if the text was cut off inside a call. */
  calls: ParsedToolCall[]
}

/** The keys under which models wrap their calls. Some models drop the first half of `tool_calls`. */
export const envelopeKeys = ['tool_calls', 'toolcalls', 'tool_call', 'function_call', '_calls', '_call']
const argumentKeys = ['parameters', 'args', 'arguments']

/** Returns the tool calls in a parsed JSON value: a wrapper object with calls, a list of calls, or a single call. */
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
 * Reads an object that is not inside a wrapper. With only a `name` and no arguments it isn't a call, because a
 * package.json shown in an answer has a `name`, too.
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

/**
 * Returns the arguments as an object. Text that isn't valid JSON is passed on as `raw`, so that the tool rejects it
 * with a reason.
 */
function argsOf(given: unknown): JsonRecord {
  if (isRecord(given)) return given
  if (typeof given !== 'string' || given.trim() === '') return {}
  const parsed = smartJsonParse(given)
  return parsed.success && isRecord(parsed.data) ? parsed.data : { raw: given }
}
