import { type JsonRecord, parseRecord } from '../../../shared/record'
import type { ToolCall } from './types'

interface ReadArguments {
  fields: JsonRecord
  text: string
}

const argumentsRead = new WeakMap<ToolCall, ReadArguments>()

/** Returns the arguments of a call; empty if they are invalid. Cached, because each request sends all earlier calls. */
export function callArguments(call: ToolCall): ReadArguments {
  const known = argumentsRead.get(call)
  if (known) return known
  const fields = parseRecord(call.function.arguments)
  const read = fields ? { fields, text: call.function.arguments } : { fields: {}, text: '{}' }
  argumentsRead.set(call, read)
  return read
}
