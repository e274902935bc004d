/** What earlier requests held, as it was written: each round of a task sends the whole conversation again. */
const written = new WeakMap<object, Buffer>()

/** A request as JSON that every service can read. The items of its lists are written once, as long as they stay the same objects. */
export function requestBody(request: object): Uint8Array<ArrayBuffer> {
  const parts: Buffer[] = []
  const add = (text: string) => parts.push(Buffer.from(text))
  for (const [name, value] of Object.entries(request) as [string, unknown][]) {
    if (value === undefined) continue
    add(`${parts.length > 0 ? ',' : '{'}${JSON.stringify(name)}:`)
    if (Array.isArray(value)) {
      for (const [at, item] of value.entries()) {
        add(at > 0 ? ',' : '[')
        parts.push(bytesOf(item))
      }
      add(value.length > 0 ? ']' : '[]')
    } else parts.push(jsonBytes(value))
  }
  add('}')
  return Buffer.concat(parts)
}

function bytesOf(item: unknown): Buffer {
  if (typeof item !== 'object' || item === null) return jsonBytes(item)
  const known = written.get(item)
  if (known) return known
  const bytes = jsonBytes(item)
  written.set(item, bytes)
  return bytes
}

/** A text that was cut may hold half an emoji. Strict services refuse it, in every later request of the task too. */
function jsonBytes(value: unknown): Buffer {
  const json = JSON.stringify(value)
  const half = /\\(?:u(d[89a-f][\da-f]{2})|.)/g // takes every escape, so that an escaped backslash begins none
  return Buffer.from(
    json.includes('\\ud') ? json.replace(half, (escape, code) => (code ? '\ufffd' : escape)) : json,
  )
}
