/*
 * Looks for commands that would delete, revert or overwrite the program's own files while they run
 * in its folder. Each command is turned into effects, and the first harmful one gives the reason,
 * followed by at most 100 characters of the command.
 */
import { relative, sep } from 'node:path'
import { getAppRoot } from '../../../base/program/appFolders'
import { isSubPath } from '../../../base/files/paths'
import { effectsOf } from '../effects/effectsOf'
import { redirectEffects } from '../effects/fileEffects'
import { commandLine, type ShellCommand } from '../reading/words/ShellCommand'

const APP_DISPOSABLE_DIRS = new Set([
  ...['node_modules', 'build', 'dist', 'out', 'coverage', '.next', '.vite', '.cache', '.turbo'],
  ...['.parcel-cache', '.eslintcache', '.git', 'logs', 'log', 'tmp', 'temp', '.DS_Store'],
])

/** Returns an error if a command that runs in the program's own folder would damage the program. */
export function checkAppSelfCommand(
  commands: readonly ShellCommand[],
  folder: string,
  appRoot = getAppRoot(),
): string | undefined {
  // Only the folder where the commands start decides whether they are checked.
  if (!appRoot || !isSubPath(appRoot, folder)) return undefined
  for (const call of commands) {
    const reason = damageOf(call, appRoot)
    if (reason) return `${reason}，已拦截: ${commandLine(call).slice(0, 100)}`
  }
  return undefined
}

function damageOf(call: ShellCommand, appRoot: string): string | undefined {
  const effects = effectsOf(call)
  if (effects.some(({ kind }) => kind === 'restore' || kind === 'clean'))
    return 'git 命令会丢弃或还原应用自身目录中的代码修改'
  const isOwn = (path: string) => isSubPath(appRoot, path) && !isDisposable(path, appRoot)
  const deleted = effects.flatMap((effect) => (effect.kind === 'delete' ? effect.places : []))
  // The root itself is tested first, so that it gets its own message.
  if (deleted.includes(appRoot)) return `禁止删除应用自身目录（${appRoot}）`
  if (deleted.some(isOwn)) return '禁止删除应用自身目录内的文件/目录'
  const written = redirectEffects(call).flatMap(({ places }) => places)
  // Output may still go to logs and lock files, as in `npm test > test.log`.
  return written.some((path) => isOwn(path) && !/\.(?:log|out|err|lock)$/i.test(path))
    ? '禁止向应用自身目录内的文件写入（请改用 file-write 且目标须在工作区/授权范围内）'
    : undefined
}

function isDisposable(path: string, appRoot: string): boolean {
  // One matching part is enough: `packages/a/dist/x.js` is disposable because of `dist`.
  return relative(appRoot, path)
    .split(sep)
    .some((name) => APP_DISPOSABLE_DIRS.has(name))
}
