import { existsSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { isRecord } from '../../../shared/record'
import { isSubPath } from '../../base/files/paths'
import { homeFolder } from '../../base/program/appFolders'
import { anyGlob } from '../../base/text/glob'
import { readManifest, readTextOf } from './projectFiles'

export const lockFiles = { pnpm: 'pnpm-lock.yaml', yarn: 'yarn.lock', npm: 'package-lock.json' }

/** Returns the package manager whose lock file is in a folder, or undefined if there is none. */
export function lockFileManager(folder: string): keyof typeof lockFiles | undefined {
  return (['pnpm', 'yarn', 'npm'] as const).find((name) => existsSync(join(folder, lockFiles[name])))
}

/** Returns the package manager of a project or of the monorepo that contains it. */
export function packageManagerOf(folder: string): string {
  return lockFileManager(folder) ?? lockFileManager(packagesRootOf(folder)) ?? 'npm'
}

/** Returns the root folder of the monorepo that contains a project, or the project itself if it belongs to none. */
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
