import { isRecord } from '../../../../shared/record'
import type { ToolCall } from '../../../models/request/types'
import type { ToolArgs } from '../../../tools/registry/types'
import { smartJsonParse } from '../../answers/json'
import { wholeFields } from '../../answers/tolerantJson'

interface ReadArguments {
  args: ToolArgs
  /** False for a call that broke off: `args` holds what had come whole by then. */
  isWhole: boolean
}

export function readArguments({ function: { arguments: text } }: ToolCall): ReadArguments {
  if (!text.trim()) return { args: {}, isWhole: true }
  const parsed = smartJsonParse(text)
  const isWhole = parsed.success && isRecord(parsed.data)
  return { args: isWhole ? (parsed.data as ToolArgs) : wholeFields(text), isWhole }
}
