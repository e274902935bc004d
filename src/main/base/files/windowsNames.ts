import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { foldersUpFrom } from './paths'

const deviceName = /^(?:con|prn|aux|nul|com[1-9¹²³]|lpt[1-9¹²³]) *(?:\.|$)/i

/**
 * Throws on Windows if a file or folder can't get its name. Node would create some of them, but no other program could
 * open or delete them; and the text for `a:b` would disappear inside the file `a`.
 */
export function checkNewPath(path: string): void {
  if (process.platform !== 'win32') return
  for (const part of foldersUpFrom(path).slice(0, -1))
    if (!isWindowsName(basename(part)) && !existsSync(part))
      throw new Error(`Windows 不允许这个名称，请换一个：${basename(part)}`)
}

export function isWindowsName(name: string): boolean {
  return !deviceName.test(name) && !/[<>:"/\\|?*]|[. ]$/.test(name)
}
