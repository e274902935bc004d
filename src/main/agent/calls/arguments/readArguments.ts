import { isRecord } from '../../../../shared/record'
import type { ToolCall } from '../../../models/request/types'
import type { ToolArgs } from '../../../tools/registry/types'
import { smartJsonParse } from '../../answers/json'
import { completeFields } from '../../../base/text/tolerantJson'

interface ReadArguments {
  args: ToolArgs
  /** False if the call was cut off. Then `args` contains only its complete fields. */
  isWhole: boolean
}

export function readArguments({ function: { arguments: text } }: ToolCall): ReadArguments {
  const value = valueIn(text)
  const isWhole = isRecord(value)
  return { args: isWhole ? value : completeFields(text), isWhole }
}

/**
 * Parses the arguments. Handles the various ways in which models write empty arguments, and JSON that some services
 * encode twice.
 */
function valueIn(text: string): unknown {
  if (/^\s*(?:null|"")?\s*$/.test(text)) return {}
  const parsed = smartJsonParse(text)
  if (!parsed.success) return undefined
  return typeof parsed.data === 'string' ? valueIn(parsed.data) : parsed.data
}
