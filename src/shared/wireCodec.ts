import { bytesToBase64 } from './text/bytesToBase64'

/** Messages on the bridge's socket. They are sent as JSON that also preserves `undefined` and bytes. */
export type ToMain =
  | { kind: 'begin' } // the first message of a page: the window's previous page is gone
  | { kind: 'call'; id: number; operation: string; args: unknown[] }
  | { kind: 'state'; focused?: boolean; fullscreen?: boolean; background?: string }

export type ToPage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; event: string; values: unknown[] }

/** The socket's close code when the same window was opened again in another tab. */
export const openedElsewhere = 4000

const mark = '$quorvel'

export function encodeFrame(frame: ToMain | ToPage): string {
  return JSON.stringify(frame, function (this: Record<string, unknown>, name, value: unknown) {
    if (value === undefined) return { [mark]: 'undefined' }
    const original = this[name] // `value` is no longer a byte array here, because Node buffers implement `toJSON`
    if (original instanceof Uint8Array) return { [mark]: 'bytes', base64: bytesToBase64(original) }
    return value
  })
}

export function decodeFrame<Frame extends ToMain | ToPage>(text: string): Frame {
  return restore(JSON.parse(text)) as Frame
}

function restore(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(restore)
  const record = value as Record<string, unknown>
  if (record[mark] === 'undefined') return undefined
  if (record[mark] === 'bytes') return fromBase64(String(record.base64))
  for (const name of Object.keys(record)) record[name] = restore(record[name])
  return record
}

function fromBase64(base64: string): Uint8Array {
  return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
}
