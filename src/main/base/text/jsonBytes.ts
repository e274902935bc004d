/** Cached bytes of list entries: a task sends and stores its whole conversation again and again. */
const cache = new WeakMap<object, Buffer>()

/**
 * Returns a record as JSON. The entries of lists that never change (by default, frozen lists) are converted only once
 * and then cached.
 */
export function jsonBytes(
  record: object,
  isConstant: (list: unknown[]) => boolean = Object.isFrozen,
): Uint8Array<ArrayBuffer> {
  const parts: Buffer[] = []
  const add = (text: string) => parts.push(Buffer.from(text))
  for (const [name, value] of Object.entries(record) as [string, unknown][]) {
    if (value === undefined) continue
    add(`${parts.length > 0 ? ',' : '{'}${JSON.stringify(name)}:`)
    if (Array.isArray(value) && value.length > 0 && isConstant(value)) {
      for (const [at, entry] of value.entries()) {
        add(at > 0 ? ',' : '[')
        parts.push(cachedBytes(entry))
      }
      add(']')
    } else parts.push(bytesOf(value))
  }
  add(parts.length > 0 ? '}' : '{}')
  return Buffer.concat(parts)
}

function cachedBytes(entry: unknown): Buffer {
  if (typeof entry !== 'object' || entry === null) return bytesOf(entry)
  const known = cache.get(entry)
  if (known) return known
  const bytes = bytesOf(entry)
  cache.set(entry, bytes)
  return bytes
}

/** Converts a value to JSON. Replaces half an emoji, left by cutting a text, because some services reject it. */
function bytesOf(value: unknown): Buffer {
  const json = JSON.stringify(value)
  const half = /\\(?:u(d[89a-f][\da-f]{2})|.)/g // matches every escape, so that "\\ud800" isn't mistaken for one
  return Buffer.from(
    json.includes('\\ud') ? json.replace(half, (escape, code) => (code ? '\ufffd' : escape)) : json,
  )
}
