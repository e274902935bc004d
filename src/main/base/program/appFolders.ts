import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/** Where the program keeps its own files. `QUORVEL_USER_DATA` names another folder. */
export function userDataFolder(): string {
  const moved = process.env.QUORVEL_USER_DATA
  return moved ? resolve(moved) : join(settingsFolder(), 'quorvel')
}

/** Where documents of the chat lie, and pictures that found no other place. */
export function ownOutputFolder(): string {
  return join(userDataFolder(), 'quorvel-output')
}

export function homeFolder(): string {
  return homedir()
}

/** The user's own skills, for every project. */
export function skillLibrary(): string {
  return join(homeFolder(), '.rezazevar', 'skills')
}

/** A file of what tasks leave for later ones. */
export function agentMemoryFile(name: string): string {
  return join(homeFolder(), '.quorvel', 'agent-memory', name)
}

export function documentsFolder(): string {
  const home = homedir()
  const usual = join(home, 'Documents')
  if (process.platform === 'darwin') return usual
  if (process.platform !== 'win32') return namedDocumentsFolder(home) ?? usual
  const synchronised = process.env.OneDrive && join(process.env.OneDrive, 'Documents')
  return !existsSync(usual) && synchronised && existsSync(synchronised) ? synchronised : usual
}

let appRoot: string | undefined

/** The program's own folder: the nearest one above this code that holds a package.json. */
export function getAppRoot(): string | undefined {
  if (appRoot) return appRoot
  let folder = dirname(fileURLToPath(import.meta.url))
  for (let level = 0; level <= 8; level++) {
    if (existsSync(join(folder, 'package.json'))) return (appRoot = folder)
    folder = dirname(folder)
  }
  return undefined
}

/** Where programs keep their settings. */
export function settingsFolder(): string {
  const home = homedir()
  if (process.platform === 'win32') return process.env.APPDATA || join(home, 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support')
  return process.env.XDG_CONFIG_HOME || join(home, '.config')
}

/** Linux desktops name the documents folder, often in the user's language, in a settings file. */
function namedDocumentsFolder(home: string): string | undefined {
  try {
    const names = readFileSync(join(settingsFolder(), 'user-dirs.dirs'), 'utf8')
    const named = /^XDG_DOCUMENTS_DIR="(.+)"/m.exec(names)?.[1]?.replace('$HOME', () => home)
    return named && resolve(named) !== resolve(home) ? named : undefined
  } catch {
    return undefined // no such file on a machine without a desktop
  }
}
