/*
 * Turns a value reported by the debugging protocol into one line of text, checking the special
 * cases before the general type.
 */
import type { Protocol } from 'devtools-protocol'

type RemoteObject = Protocol.Runtime.RemoteObject

/** Formats a value of the program for display. */
export function formatValue(value: RemoteObject | undefined): string {
  if (!value || value.type === 'undefined') return 'undefined'
  if (value.subtype === 'null') return 'null'
  if (value.unserializableValue) return value.unserializableValue // NaN, Infinity, -0 or a bigint
  switch (value.type) {
    case 'string':
      return `"${value.value}"`
    case 'function':
      return '[Function]'
    case 'object':
      // An object sent by value has no description and becomes JSON, such as
      // `{"sum":7,"at":null}`.
      return (
        value.description ?? (value.value === undefined ? `[${value.className ?? 'Object'}]` : json(value))
      )
    default:
      return value.description ?? String(value.value)
  }
}

const json = ({ value }: RemoteObject): string => JSON.stringify(value)
