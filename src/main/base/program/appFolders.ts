import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

/** The folder for the program's own data. `QUORVEL_USER_DATA` can name another one. */
export function userDataFolder(): string {
  const moved = process.env.QUORVEL_USER_DATA
  return moved ? resolve(moved) : join(settingsFolder(), 'quorvel')
}

/** The folder for documents made in a chat, and for other files without a place in a workspace. */
export function ownOutputFolder(): string {
  return join(userDataFolder(), 'quorvel-output')
}

export function homeFolder(): string {
  return homedir()
}

/** The folder for the user's own skills, which are available in every project. */
export function skillLibrary(): string {
  return join(homeFolder(), '.rezazevar', 'skills')
}

/** The folder with the skills that come with the program. */
export function bundledSkills(): string {
  return join(getAppRoot()!, 'skills')
}

/** Returns the path of a file in which tasks store what later tasks can use. */
export function agentMemoryFile(name: string): string {
  return join(homeFolder(), '.quorvel', 'agent-memory', name)
}

export const documentsFolder = () => personalFolder('Documents', 'DOCUMENTS', 'Personal')

export const downloadsFolder = () =>
  personalFolder('Downloads', 'DOWNLOAD', '{374DE290-123F-4565-9164-39C4925E467B}')

/** Returns one of the user's folders by its usual name, and the names that the settings of Linux and Windows use. */
function personalFolder(usual: string, linuxName: string, windowsName: string): string {
  const home = homedir()
  const moved =
    process.platform === 'win32'
      ? folderIn((registeredFolders ??= readRegisteredFolders()), windowsName, process.env)
      : process.platform === 'linux' && namedFolder(home, linuxName)
  return moved || join(home, usual)
}

let registeredFolders: string | undefined

let appRoot: string | undefined

/** Returns the program's own folder: the nearest parent of this file with a package.json. */
export function getAppRoot(): string | undefined {
  if (appRoot) return appRoot
  let folder = dirname(fileURLToPath(import.meta.url))
  for (let level = 0; level <= 8; level++) {
    if (existsSync(join(folder, 'package.json'))) return (appRoot = folder)
    folder = dirname(folder)
  }
  return undefined
}

/** The system's folder for the settings of programs. */
export function settingsFolder(): string {
  const home = homedir()
  if (process.platform === 'win32') return process.env.APPDATA || join(home, 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support')
  return process.env.XDG_CONFIG_HOME || join(home, '.config')
}

/** The folder with the sockets of the user's session, such as those of systemd, D-Bus and key agents. */
export const sessionFolder = (): string =>
  process.env.XDG_RUNTIME_DIR || `/run/user/${process.getuid?.() ?? 0}`

/** Reads the path of a folder, often named in the user's language, from the settings of Linux desktops. */
function namedFolder(home: string, name: string): string | undefined {
  try {
    const names = readFileSync(join(settingsFolder(), 'user-dirs.dirs'), 'utf8')
    const named = new RegExp(`^XDG_${name}_DIR="(.+)"`, 'm').exec(names)?.[1]?.replace('$HOME', () => home)
    return named && resolve(named) !== resolve(home) ? named : undefined
  } catch {
    return undefined // the file doesn't exist without a desktop
  }
}

const userFolders = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

/** Asks Windows for the user's folders, which can be moved, and which OneDrive names in the user's language. */
function readRegisteredFolders(): string {
  const file = join(tmpdir(), `quorvel-folders-${process.pid}.reg`)
  try {
    const reg = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe')
    execFileSync(reg, ['export', userFolders, file, '/y'], {
      windowsHide: true,
      stdio: 'ignore',
      timeout: 3000,
    })
    return readFileSync(file, 'utf16le')
  } catch {
    return ''
  } finally {
    rmSync(file, { force: true })
  }
}

/** Reads a folder from an exported part of the registry: as a text, or as the bytes of one with variables. */
export function folderIn(exported: string, name: string, env: NodeJS.ProcessEnv): string | undefined {
  const value = exported.split(`"${name}"=`)[1] ?? ''
  const [, plain, bytes] = /^(?:(".*")|hex\(2\):((?:[\da-f,]|\\\s+)+))/i.exec(value) ?? []
  const path = plain
    ? (JSON.parse(plain) as string)
    : Buffer.from((bytes ?? '').replace(/[^\da-f]/gi, ''), 'hex')
        .toString('utf16le')
        .replace(/\0.*$/s, '')
  return path.replace(/%([^%]+)%/g, (whole, name: string) => env[name] ?? whole) || undefined
}
