import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { canWrite } from '../../../base/files/fileEntry'
import { isSubPath, shortPath } from '../../../base/files/paths'
import { outputOf } from '../../../base/processes/outputOf'
import { homeFolder } from '../../../base/program/appFolders'
import type { ConsentRequest, Permissions } from '../../registry/types'
import { programOf } from '../programs/programs'
import { systemFolders } from '../programs/systemPackages'
import { commandLine, type ShellCommand } from '../reading/words/ShellCommand'
import { projectEnvironments, runsElsewhere } from '../reading/wrappers'
import type { CommandPlace } from '../types'
import { canHoldConnections } from './connections/canHoldConnections'
import { cacheFoldersOf, secretFolderOf } from './places'
import { sandboxState } from './sandbox'

type Places = (call: ShellCommand) => string[] | Promise<string[]>

const inHome =
  (name: string): Places =>
  () =>
    [join(homeFolder(), name)].filter((path) => existsSync(path))

/** For access to services, which not every system can prevent. */
const whileClosed =
  (places: Places): Places =>
  async (call) =>
    (await canHoldConnections()) ? places(call) : []

const cachesOf: Places = ({ name }) => cacheFoldersOf(name).filter((path) => existsSync(path))

/**
 * Files outside of the task's folders that certain programs need. The user is asked before such a program runs.
 * Everything else is only noticed when the sandbox blocks it.
 */
const neededAccess: [calls: RegExp, use: 'reads' | 'changes', what: string, places: Places][] = [
  [
    /^(?:ssh|scp|sftp|sshfs|autossh|ansible\S*) (?!-V)|^rsync .*[\w.-]:|^ssh-keygen .*\/\.ssh\//,
    'reads',
    'SSH 密钥',
    inHome('.ssh'),
  ],
  [/^gpg2? /, 'changes', 'GPG 密钥', inHome('.gnupg')],
  [/^secret-tool /, 'reads', '密码库', whileClosed(inHome('.local/share/keyrings'))],
  [/^twine /, 'reads', 'Python 发布密钥', inHome('.pypirc')],
  [/^(?:pip[\d.]*|python[\d.]* -m pip) (?:un)?install /, 'changes', 'Python 环境', pythonFolders],
  [
    /^(?:(?:pip[\d.]*|uv) cache |go clean .*cache)/,
    // Commands have caches of their own, but these calls are meant for those of the user.
    ...(['changes', '下载缓存', cachesOf] as const),
  ],
  [/^cargo (?:un)?install /, 'changes', '全局程序', inHome('.cargo')],
  [/^go install /, 'changes', '全局程序', inHome('go')],
  [/^(?:service|pg_ctlcluster) (?!.*\bstatus\b)/, 'changes', '系统服务', systemFolders],
]

/**
 * Returns the question for access that the sandbox doesn't allow yet. Returns undefined if no further access is
 * needed.
 */
export async function findNeededAccess(
  commands: readonly ShellCommand[],
  { workspace, allowedPaths = [], permissions }: CommandPlace,
): Promise<Pick<ConsentRequest, 'reason' | 'permits'> | undefined> {
  if (!(await sandboxState()).isOn) return undefined
  const changes = [workspace, ...allowedPaths, ...(permissions?.changes ?? [])]
  const open = { changes, reads: [...changes, ...(permissions?.reads ?? [])] }
  const permits: Pick<Permissions, 'reads' | 'changes'> = { reads: [], changes: [] }
  const descriptions = new Set<string>()
  for (const call of commands) {
    for (const { use, what, places } of needsOf(call)) {
      const closed = (await places(call)).filter(
        // Files that the user can't change need no consent either.
        (path) => !open[use].some((folder) => includes(folder, path)) && (use === 'reads' || canWrite(path)),
      )
      if (closed.length === 0) continue
      permits[use].push(...closed)
      descriptions.add(`${what}（${closed.map(shortPath).join('、')}）`)
    }
  }
  return descriptions.size > 0
    ? { reason: `命令要用到工作区以外的：${[...descriptions].join('、')}`, permits }
    : undefined
}

function needsOf(call: ShellCommand): { use: 'reads' | 'changes'; what: string; places: Places }[] {
  const line = call.wrappers.includes('ssh') ? 'ssh ' : `${runsElsewhere(call) ? '' : commandLine(call)} `
  const [, name = '', words = ''] = /^(\S*) ([^]*)$/.exec(line) ?? []
  const { needs = [], clearsCaches } = programOf(name) ?? {}
  const known = needs.filter(({ calls }) => !calls || calls.test(words))
  return [
    ...(clearsCaches?.test(words) ? [{ use: 'changes' as const, what: '下载缓存', places: cachesOf }] : []),
    ...known.map(({ use, what, places, isService }) => {
      const found = typeof places === 'string' ? inHome(places) : places
      return { use, what, places: isService ? whileClosed(found) : found }
    }),
    ...neededAccess.flatMap(([calls, use, what, places]) => (calls.test(line) ? { use, what, places } : [])),
  ]
}

/** Whether access to a folder includes a path. Access to the home folder doesn't include the keys in it. */
const includes = (folder: string, path: string): boolean =>
  isSubPath(folder, path) && (!secretFolderOf(path) || secretFolderOf(folder) !== undefined)

const pythonQuestion = `
import os, site, sysconfig
packages = sysconfig.get_path('purelib')
own = os.access(packages, os.W_OK)
print(packages if own else site.getusersitepackages())
print(sysconfig.get_path('scripts') if own else os.path.join(site.getuserbase(), 'bin'))
if own and os.environ.get('PYENV_ROOT'): print(os.path.join(os.environ['PYENV_ROOT'], 'shims'))`

async function pythonFolders({ wrappers }: ShellCommand): Promise<string[]> {
  if (wrappers.some((wrapper) => projectEnvironments.has(wrapper))) return []
  const printed = await outputOf('python3', ['-c', pythonQuestion], 10_000)
  return printed.split('\n').filter(Boolean)
}
