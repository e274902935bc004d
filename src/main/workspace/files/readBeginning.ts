import { open } from 'node:fs/promises'
import { requireFile } from './requireFile'
import { textOf } from './textFormat'

/** Returns the first characters of a file; an empty text if it can't be read. */
export async function readBeginning(path: string, length: number): Promise<string> {
  try {
    await requireFile(path)
    const file = await open(path)
    try {
      const { bytesRead, buffer } = await file.read(Buffer.alloc(length * 4), 0, length * 4, 0)
      return textOf(buffer.subarray(0, bytesRead)).slice(0, length)
    } finally {
      await file.close()
    }
  } catch {
    return '' // the file doesn't exist or can't be read
  }
}
