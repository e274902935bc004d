import { chmodSync, lstatSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Returns a folder of this name among the system's temporary files that only this user can open. All users share the
 * place above it, so each has a folder of their own there, and one that belongs to somebody else is refused.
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
  mkdirSync(folder, { recursive: true })
  return folder
}
