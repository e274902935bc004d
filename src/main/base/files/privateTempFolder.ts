import { chmodSync, lstatSync, mkdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/**
 * Returns a temporary folder that only this user can open. The system's folder for temporary files is shared by all
 * users, so a folder there that belongs to another user is refused. The agent's commands can change everything in it.
 */
export function privateTempFolder(name: string): string {
  const uid = process.getuid?.()
  const own = join(tmpdir(), uid === undefined ? 'quorvel' : `quorvel-${uid}`)
  const folder = join(own, name)
  for (const path of [own, folder]) {
    const found = lstatSync(path, { throwIfNoEntry: false })
    if (found && uid !== undefined && found.uid !== uid)
      throw new Error(`临时目录属于其他用户，无法使用：${path}`)
    // A command could have put a link there, through which this program would write somewhere else.
    if (found && !found.isDirectory()) rmSync(path, { force: true })
    mkdirSync(path, { recursive: true, mode: 0o700 })
  }
  chmodSync(own, 0o700)
  return folder
}
