import { Readable } from 'node:stream'
import JSZip from 'jszip'

/** The maximum size of all parts in bytes. A report of a thousand pages has a tenth of it. */
const mostUnpacked = 250_000_000

/**
 * Whether a small office file unpacks to more than fits into memory, or to more than `most` bytes. Stops unpacking as
 * soon as it is known.
 */
export async function unpacksTooLarge(bytes: Uint8Array, most = mostUnpacked): Promise<boolean> {
  const file = await JSZip.loadAsync(bytes)
  let unpacked = 0
  for (const part of Object.values(file.files))
    for await (const chunk of new Readable().wrap(part.nodeStream())) {
      unpacked += (chunk as Buffer).length
      if (unpacked > most) return true
    }
  return false
}
