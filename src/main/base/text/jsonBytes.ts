/** What was written before: a task sends and stores its whole conversation again and again. */
const written = new WeakMap<object, Buffer>()

/**
 * The JSON of a record. The entries of some of its lists never change, which are the frozen ones unless told otherwise:
 * each is turned into bytes once, however often the record is written.
 */
export function jsonBytes(
  record: object,
  isLasting: (list: unknown[]) => boolean = Object.isFrozen,
): Uint8Array<ArrayBuffer> {
  const parts: Buffer[] = []
  const add = (text: string) => parts.push(Buffer.from(text))
  for (const [name, value] of Object.entries(record) as [string, unknown][]) {
    if (value === undefined) continue
    add(`${parts.length > 0 ? ',' : '{'}${JSON.stringify(name)}:`)
    if (Array.isArray(value) && value.length > 0 && isLasting(value)) {
      for (const [at, entry] of value.entries()) {
        add(at > 0 ? ',' : '[')
        parts.push(bytesOnce(entry))
      }
      add(']')
    } else parts.push(bytesOf(value))
  }
  add(parts.length > 0 ? '}' : '{}')
  return Buffer.concat(parts)
}

function bytesOnce(entry: unknown): Buffer {
  if (typeof entry !== 'object' || entry === null) return bytesOf(entry)
  const known = written.get(entry)
  if (known) return known
  const bytes = bytesOf(entry)
  written.set(entry, bytes)
  return bytes
}

/** A text that was cut may hold half an emoji. Strict services refuse it, in every later request of the task too. */
function bytesOf(value: unknown): Buffer {
  const json = JSON.stringify(value)
  const half = /\\(?:u(d[89a-f][\da-f]{2})|.)/g // takes every escape, so that an escaped backslash begins none
  return Buffer.from(
    json.includes('\\ud') ? json.replace(half, (escape, code) => (code ? '\ufffd' : escape)) : json,
  )
}
