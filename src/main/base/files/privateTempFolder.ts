import { chmodSync, lstatSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Returns a temporary folder that only this user can open. The system's folder for temporary files is shared by all
 * users, so a folder there that belongs to another user is refused.
 */
export function privateTempFolder(name: string): string {
  const uid = process.getuid?.()
  const own = join(tmpdir(), uid === undefined ? 'quorvel' : `quorvel-${uid}`)
  mkdirSync(own, { recursive: true, mode: 0o700 })
  const found = lstatSync(own)
  const isOwn = uid === undefined || found.uid === uid
  if (!found.isDirectory() || !isOwn) throw new Error(`临时目录属于其他用户，无法使用：${own}`)
  chmodSync(own, 0o700)
  const folder = join(own, name)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}
