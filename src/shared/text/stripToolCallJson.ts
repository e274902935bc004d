import { isRecord } from '../record'
import { endOfJson } from './endOfJson'
import { parseJsonLenient } from './parseJsonLenient'
import { splitFences, type TextPart } from './splitFences'

const callHead = /(?<!`)\{\s*"(?:tool_calls"\s*:\s*\[|tool"\s*:\s*"[^"]+"\s*,\s*"parameters"\s*:\s*\{)/g

/** A model's text without the tool calls that it has written into it as JSON. All other code stays as it is. */
export function stripToolCallJson(text: string): string {
  if (!text) return text
  const kept = splitFences(text).filter((part) => part.kind === 'text' || !isCallBlock(part))
  let prose = ''
  let shown = ''
  for (const part of kept) {
    if (part.kind === 'text') prose += part.text
    else {
      shown += withoutCalls(prose) + part.text
      prose = ''
    }
  }
  return (shown + withoutCalls(prose)).trim()
}

function withoutCalls(prose: string): string {
  let rest = ''
  let position = 0
  callHead.lastIndex = 0
  for (let head = callHead.exec(prose); head; head = callHead.exec(prose)) {
    const end = endOfJson(prose, head.index)
    if (end < 0) break
    rest += prose.slice(position, head.index)
    position = callHead.lastIndex = end
  }
  return (rest + prose.slice(position)).replace(/\n(?:[ \t]*\n){2,}/g, '\n\n')
}

/** An empty block is what a call leaves behind, or one that has just begun. */
function isCallBlock({ language, code, isOpen }: TextPart & { kind: 'code' }): boolean {
  if (!/^(?:json)?$/i.test(language)) return false
  const body = code.trim()
  return !body || body.search(callHead) === 0 || (!isOpen && isCall(parseJsonLenient(body)))
}

/** A description of a function has "parameters" too, but no arguments. */
function isCall(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0 && value.every(isCall)
  if (!isRecord(value)) return false
  const { tool_calls: calls, tool, name, parameters, arguments: args } = value
  if (Array.isArray(calls) || isCall(value.function)) return true
  if (typeof tool === 'string') return isRecord(parameters) || args !== undefined
  return typeof name === 'string' && (typeof args === 'string' || isRecord(args))
}
