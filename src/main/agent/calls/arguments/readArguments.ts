import { isRecord } from '../../../../shared/record'
import type { ToolCall } from '../../../models/request/types'
import type { ToolArgs } from '../../../tools/registry/types'
import { smartJsonParse } from '../../answers/json'
import { completeFields } from '../../../base/text/tolerantJson'

interface ReadArguments {
  args: ToolArgs
  /** False for a call that broke off: `args` holds what had come whole by then. */
  isWhole: boolean
}

export function readArguments({ function: { arguments: text } }: ToolCall): ReadArguments {
  const value = valueIn(text)
  const isWhole = isRecord(value)
  return { args: isWhole ? value : completeFields(text), isWhole }
}

/** Models have several ways to say that there are none, and some services write the JSON of the JSON. */
function valueIn(text: string): unknown {
  if (/^\s*(?:null|"")?\s*$/.test(text)) return {}
  const parsed = smartJsonParse(text)
  if (!parsed.success) return undefined
  return typeof parsed.data === 'string' ? valueIn(parsed.data) : parsed.data
}
