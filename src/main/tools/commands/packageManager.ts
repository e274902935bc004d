import { existsSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { isRecord } from '../../../shared/record'
import { isSubPath } from '../../base/files/paths'
import { homeFolder } from '../../base/program/appFolders'
import { anyGlob } from '../../base/text/glob'
import { readManifest, readTextOf } from './projectFiles'

export const lockFiles = { pnpm: 'pnpm-lock.yaml', yarn: 'yarn.lock', npm: 'package-lock.json' }

/** The package manager whose lock file lies in a folder; nothing when none does. */
export function lockedBy(folder: string): keyof typeof lockFiles | undefined {
  return (['pnpm', 'yarn', 'npm'] as const).find((name) => existsSync(join(folder, lockFiles[name])))
}

/** The package manager of a project, or that of the workspace of packages around it. */
export function packageManagerOf(folder: string): string {
  return lockedBy(folder) ?? lockedBy(packagesRootOf(folder)) ?? 'npm'
}

/** The root of the workspace of packages that a project belongs to; the project itself when it stands alone. */
export function packagesRootOf(project: string): string {
  for (let at = dirname(project); dirname(at) !== at && !isSubPath(at, homeFolder()); at = dirname(at)) {
    const name = relative(at, project).split(sep).join('/')
    if (anyGlob(packagePatterns(at))(name)) return at
  }
  return project
}

function packagePatterns(folder: string): string[] {
  const { workspaces } = readManifest(folder)
  const listed = isRecord(workspaces) ? workspaces.packages : workspaces
  const own = Array.isArray(listed) ? listed.filter((pattern) => typeof pattern === 'string') : []
  const entries = readTextOf(join(folder, 'pnpm-workspace.yaml')).matchAll(/^\s*-\s*["']?([^"'#\s]+)/gm)
  const patterns = [...own, ...Array.from(entries, ([, pattern = '']) => pattern)]
  return patterns.filter((pattern) => !pattern.startsWith('!'))
}
