/** What earlier requests held, as it was written: each round of a task sends the whole conversation again. */
const written = new WeakMap<object, Buffer>()

/** A request as JSON. The items of its lists are written once, as long as they stay the same objects. */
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
    } else add(JSON.stringify(value))
  }
  add('}')
  return Buffer.concat(parts)
}

function bytesOf(item: unknown): Buffer {
  if (typeof item !== 'object' || item === null) return Buffer.from(JSON.stringify(item))
  const known = written.get(item)
  if (known) return known
  const bytes = Buffer.from(JSON.stringify(item))
  written.set(item, bytes)
  return bytes
}
