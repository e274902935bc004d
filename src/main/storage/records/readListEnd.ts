import { open, type FileHandle } from 'node:fs/promises'

const HEAD_BYTES = 16 * 1024
const LEAST_BYTES = 256 * 1024
/** The text may contain other positions that look like the start of an entry, such as lists within entries. */
const MOST_TRIES = 20

/**
 * Reads a JSON file without the earlier entries of its one long list, which are neither read nor parsed. Reads more
 * until `isEnough` returns true. Returns undefined if the file is short or has another format, and should be read
 * completely.
 */
export async function readListEnd<Value>(
  path: string,
  list: string,
  isEnough: (value: unknown) => value is Value,
): Promise<Value | undefined> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    if (size <= LEAST_BYTES) return undefined
    const head = upTo(`"${list}":[`, await read(file, 0, HEAD_BYTES))
    if (!head) return undefined
    for (let bytes = LEAST_BYTES; bytes < size; bytes *= 4) {
      const value = parseJoined(head, await read(file, size - bytes, bytes))
      if (isEnough(value)) return value
    }
    return undefined
  } finally {
    await file.close()
  }
}

async function read(file: FileHandle, from: number, length: number): Promise<string> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, from)
  return buffer.toString('utf8', 0, bytesRead)
}

function upTo(mark: string, text: string): string | undefined {
  const at = text.indexOf(mark)
  return at < 0 ? undefined : text.slice(0, at + mark.length)
}

/** Joins the head and the end of a file. The result is valid JSON only if the end begins with an entry of the list. */
function parseJoined(head: string, end: string): unknown {
  let at = end.indexOf('},{"')
  for (let tries = 0; at >= 0 && tries < MOST_TRIES; tries++) {
    try {
      return JSON.parse(head + end.slice(at + 2))
    } catch {
      at = end.indexOf('},{"', at + 1)
    }
  }
  return undefined
}
