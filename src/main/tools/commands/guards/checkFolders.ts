import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isNamedInside } from '../../../base/files/paths'
import { isPathAllowed, isTemporary } from '../../../workspace/folders/pathRules'
import type { Refused } from '../commandOutcome'
import { collectCdTargets, extractCommandFinalCwd } from '../reading/finalFolder'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf } from '../reading/words/ShellWord'
import type { CommandPlace } from '../types'

/** Refuses a command that changes to a folder outside of the workspace and the allowed folders. */
export function checkFolders(
  commands: readonly ShellCommand[],
  { folder, workspace, allowedPaths }: CommandPlace,
): Refused | undefined {
  const isOutside = (path: string) =>
    !isPathAllowed(path, workspace, allowedPaths) && !isTemporary(join(path, 'file'))
  const refusal = (what: string, path: string): Refused => {
    const place = { path, workspace, isNewFolder: true }
    const refused = refuseOutside(`${what} ${path}`, place, '请仅在当前工作区或已授权的目录内执行。')
    // The user is only asked for a folder that exists or that the command creates.
    return existsSync(path) || isNamedIn(commands, path) ? refused : { ...refused, outside: undefined }
  }

  const target = collectCdTargets(commands).find(isOutside)
  if (target) return refusal('cd 目标', target)
  const final = extractCommandFinalCwd(commands, folder)
  if (isOutside(final)) return refusal('最终工作目录', final)
  const between = commands.flatMap(({ folders }) => folders)
  const passed = between.find(isOutside)
  return passed ? refusal('cd 目标', passed) : undefined
}

/** Whether a command other than `cd` has a path in this folder as an argument, like the `mkdir` before a `cd`. */
function isNamedIn(commands: readonly ShellCommand[], folder: string): boolean {
  return commands.some(
    ({ name, args, folders }) =>
      name !== 'cd' &&
      args.some((word) => placesOf(word, folders).some((path) => isNamedInside(folder, path))),
  )
}

export function refuseOutside(
  what: string,
  { path, workspace, isNewFolder }: { path: string; workspace: string; isNewFolder?: boolean },
  advice: string,
): Refused {
  const error = `命令被安全策略拦截：${what} 超出工作区范围（${workspace}）。${advice}`
  return { kind: 'refused', by: 'guard', error, outside: isNewFolder ? `${path}/` : path }
}
