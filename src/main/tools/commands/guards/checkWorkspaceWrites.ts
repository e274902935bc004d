import { isPathAllowed } from '../../../workspace/folders/pathRules'
import type { ShellCommand } from '../reading/ShellCommand'
import type { CommandPlace } from '../types'
import { copyDestination, operands, redirectTargets, resolveCommandTarget } from './writeTargets'

const DEVICE_PATHS = new Set(
  ['null', 'zero', 'random', 'urandom', 'stdin', 'stdout', 'stderr'].map((name) => `/dev/${name}`),
)

/** Refuses what would write outside the workspace and the folders that the user allowed. */
export function checkWorkspaceWrites(
  commands: readonly ShellCommand[],
  { workspace, allowedPaths }: Pick<CommandPlace, 'workspace' | 'allowedPaths'>,
): string | undefined {
  const isOutside = (path: string) => !DEVICE_PATHS.has(path) && !isPathAllowed(path, workspace, allowedPaths)
  for (const call of commands) {
    const found = writesOf(call).find(({ path }) => isOutside(path))
    if (found)
      return `命令被安全策略拦截：${found.what}${found.path} 超出工作区范围（${workspace}）。${found.advice}`
  }
  return undefined
}

interface Write {
  what: string
  path: string
  advice: string
}

function writesOf(call: ShellCommand): Write[] {
  const writes = (what: string, paths: string[], advice: string) =>
    paths.map((path) => ({ what, path, advice }))
  const { name, args } = call
  const named = operands(call).flatMap((word) => resolveCommandTarget(word, call) ?? [])
  const makesFolders = name === 'mkdir' || (name === 'install' && args.some(({ text }) => text === '-d'))
  const copied = copyDestination(call)
  return [
    ...writes('mkdir 目标 ', makesFolders ? named : [], '请在工作区内创建目录，或使用相对路径。'),
    ...writes('touch 目标 ', name === 'touch' ? named : [], '请使用 file-write 工具在工作区内创建文件。'),
    ...writes('重定向写入目标 ', redirectTargets(call), '请使用 file-write 工具写文件。'),
    ...writes(`${name} 目标 `, copied ? [copied] : [], '请在工作区内操作文件。'),
  ]
}
