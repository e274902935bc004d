import { accessSync, constants } from 'node:fs'
import { delimiter, extname, isAbsolute, join } from 'node:path'
import { isFile, isFolder } from '../files/fileEntry'

/**
 * Returns the path of a program on the search path. Starting a program by its name in a project's folder could run a
 * program of the same name from that folder.
 */
export function findProgram(name: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  const folders = (env.PATH ?? '').split(delimiter).filter(isAbsolute)
  const candidates = folders.flatMap((folder) => programNames(name, env).map((file) => join(folder, file)))
  return candidates.find(isProgram)
}

/** Returns the possible file names of a program. Windows adds extensions such as ".exe". */
export function programNames(name: string, env: NodeJS.ProcessEnv = process.env): string[] {
  if (process.platform !== 'win32') return [name]
  const endings = (env.PATHEXT ?? '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean)
  const names = endings.map((ending) => name + ending)
  return extname(name) ? [name, ...names] : names
}

export function isProgram(file: string): boolean {
  // Programs from the Microsoft Store are links that can be started, but not followed.
  if (process.platform === 'win32' ? isFolder(file) : !isFile(file)) return false
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}
