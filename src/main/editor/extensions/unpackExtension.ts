/*
 * Unpacks a package entry by entry while counting entries and bytes, and stops with an error at a
 * limit or a link. Files written until then stay for the caller to remove, as install does with
 * its work folder.
 */
import { createWriteStream } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { openPromise, type Entry } from 'yauzl'
import { isFile } from '../../base/files/fileEntry'

const mostEntries = 50_000
const mostBytes = 1_000_000_000
const fileKind = 0o170000
const linkKind = 0o120000

/**
 * Unpacks an archive into a new folder, in pieces, so that other work isn't blocked. Returns the extension's own
 * folder.
 */
export async function unpackExtension(archive: string, folder: string): Promise<string> {
  const zip = await openPromise(archive) // rejects names that lead out of the folder
  try {
    let entries = 0
    let bytes = 0
    for await (const entry of zip.eachEntry()) {
      // The size stated in the archive is added first, so the limit acts before the entry is
      // written.
      bytes += entry.uncompressedSize
      if (++entries > mostEntries || bytes > mostBytes) throw new Error('扩展包过大')
      if (isLink(entry)) throw new Error(`扩展包里有指向别处的链接：${entry.fileName}`)
      const path = join(folder, entry.fileName)
      if (entry.fileName.endsWith('/')) {
        await mkdir(path, { recursive: true })
        continue
      }
      await mkdir(dirname(path), { recursive: true })
      // With wx, a name that occurs twice fails instead of overwriting the first file.
      await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(path, { flags: 'wx' }))
    }
  } finally {
    zip.close()
  }
  const inner = join(folder, 'extension')
  return isFile(join(inner, 'package.json')) ? inner : folder
}

/**
 * The upper 16 bits hold the Unix mode: 0o120777 & 0o170000 gives 0o120000, a link.
 */
const isLink = ({ externalFileAttributes }: Entry) =>
  ((externalFileAttributes >>> 16) & fileKind) === linkKind
