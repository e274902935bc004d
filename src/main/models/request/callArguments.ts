import { type JsonRecord, parseRecord } from '../../../shared/record'
import type { ToolCall } from './types'

interface ReadArguments {
  fields: JsonRecord
  text: string
}

const argumentsRead = new WeakMap<ToolCall, ReadArguments>()

/** A call's arguments, none when they cannot be read. Read once, since each round sends all earlier calls. */
export function callArguments(call: ToolCall): ReadArguments {
  const known = argumentsRead.get(call)
  if (known) return known
  const fields = parseRecord(call.function.arguments)
  const read = fields ? { fields, text: call.function.arguments } : { fields: {}, text: '{}' }
  argumentsRead.set(call, read)
  return read
}
