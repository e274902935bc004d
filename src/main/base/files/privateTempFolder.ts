import { chmodSync, lstatSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * A folder of this name among the system's temporary files, for this user alone. Others can write there
 * too: a folder or link that one of them has laid out under the name is refused.
 */
export function privateTempFolder(name: string): string {
  const folder = join(tmpdir(), name)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const found = lstatSync(folder)
  const isOwn = process.getuid === undefined || found.uid === process.getuid()
  if (!found.isDirectory() || !isOwn) throw new Error(`临时目录属于其他用户，无法使用：${folder}`)
  chmodSync(folder, 0o700)
  return folder
}
