import { dirname, join } from 'node:path'
import { canWrite, isFolder } from '../../../base/files/fileEntry'
import { isNamedInside } from '../../../base/files/paths'
import { homeFolder } from '../../../base/program/appFolders'
import { isPathAllowed, isTemporary } from '../../../workspace/folders/pathRules'
import { folderToOpen } from '../../../workspace/locate/folderToOpen'
import type { Refused } from '../commandOutcome'
import type { FileEffect } from '../effects/Effect'
import { fileEffects, redirectEffects } from '../effects/fileEffects'
import type { ShellCommand } from '../reading/words/ShellCommand'
import type { CommandPlace } from '../types'
import { refuseOutside } from './checkFolders'

const DEVICE_PATHS = new Set(
  ['null', 'zero', 'random', 'urandom', 'stdin', 'stdout', 'stderr'].map((name) => `/dev/${name}`),
)

/**
 * Refuses a command that writes outside of the workspace, the allowed folders and temporary folders. The model reads why,
 * and the user is asked for the whole folder. Single files, such as the settings of a program, need consent only for the
 * command: see `findLoss`.
 */
export function checkWorkspaceWrites(
  commands: readonly ShellCommand[],
  { workspace, allowedPaths }: Pick<CommandPlace, 'workspace' | 'allowedPaths'>,
): Refused | undefined {
  const isOutside = (path: string) =>
    !DEVICE_PATHS.has(path) &&
    !isPathAllowed(path, workspace, allowedPaths) &&
    !isTemporary(join(path, 'file')) // copying to the temporary folder itself creates a file in it
  for (const { what, advice, effects, isNewFolder } of commands.flatMap(writesOf)) {
    const places = effects.filter(isNamed).map(({ places }) => places[0]!)
    const path = places.find((place) => isOutside(place) && !isSingleFile(place, isNewFolder))
    if (path) return refuseOutside(`${what} ${path}`, { path, workspace, isNewFolder }, advice)
  }
  return undefined
}

/** Whether the user can write to a path whose folder can't be opened for the task. Models also invent paths such as "/app". */
function isSingleFile(path: string, isNewFolder = false): boolean {
  const folder = dirname(path)
  const isReal = isNamedInside(homeFolder(), path) || (isFolder(folder) && dirname(folder) !== folder)
  return isReal && !folderToOpen(isNewFolder ? `${path}/` : path) && canWrite(path)
}

interface Writes {
  what: string
  effects: FileEffect[]
  advice: string
  isNewFolder?: boolean
}

function writesOf(call: ShellCommand): Writes[] {
  const redirected = {
    what: '重定向写入目标',
    effects: redirectEffects(call),
    advice: '请使用 file-write 工具写文件。',
  }
  const known = programs[call.name] ?? (isFolderInstall(call) ? programs.mkdir : undefined)
  if (!known) return [redirected]
  const effects = fileEffects({ ...call, redirects: [] }).filter(
    ({ kind, leadsTo }) => kind === 'write' || leadsTo,
  )
  return [{ ...known, effects }, redirected]
}

const copy = '请在工作区内操作文件。'
const programs: Record<string, Omit<Writes, 'effects'>> = {
  mkdir: { what: 'mkdir 目标', advice: '请在工作区内创建目录，或使用相对路径。', isNewFolder: true },
  touch: { what: 'touch 目标', advice: '请使用 file-write 工具在工作区内创建文件。' },
  cp: { what: 'cp 目标', advice: copy },
  mv: { what: 'mv 目标', advice: copy },
  ln: { what: 'ln 目标', advice: copy },
}

function isFolderInstall({ name, args }: ShellCommand): boolean {
  return name === 'install' && args.some(({ text }) => text === '-d')
}

/** Whether the target is written in the command line itself. Targets in variables are checked by `findLoss`. */
function isNamed({ target, places }: FileEffect): boolean {
  return places.length > 0 && !/[*?]/.test(places[0]!) && !/`|\$(?!HOME\b|\{HOME\})/.test(target.raw)
}
