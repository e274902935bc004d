import { accessSync, constants } from 'node:fs'
import { delimiter, extname, isAbsolute, join } from 'node:path'
import { isFile } from '../files/fileEntry'

/**
 * Where a program lies on the search path. Whoever starts it by its bare name in a folder of others may get one
 * that was planted there.
 */
export function findProgram(name: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  const folders = (env.PATH ?? '').split(delimiter).filter(isAbsolute)
  const candidates = folders.flatMap((folder) => programNames(name, env).map((file) => join(folder, file)))
  return candidates.find(isProgram)
}

/** Windows adds the usual endings to a name. */
export function programNames(name: string, env: NodeJS.ProcessEnv = process.env): string[] {
  if (process.platform !== 'win32') return [name]
  const endings = (env.PATHEXT ?? '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean)
  const names = endings.map((ending) => name + ending)
  return extname(name) ? [name, ...names] : names
}

export function isProgram(file: string): boolean {
  if (!isFile(file)) return false
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}
