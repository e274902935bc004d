import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'
import { homeFolder } from '../../base/program/appFolders'

/** They name the programs of a project, or were written when those were installed. */
const manifests =
  `package.json package-lock.json yarn.lock pnpm-lock.yaml node_modules/.package-lock.json node_modules/.yarn-integrity
  node_modules/.modules.yaml tsconfig.json pyproject.toml setup.py go.mod Cargo.toml pom.xml build.gradle
  build.gradle.kts Makefile`.split(/\s+/)

/**
 * Whether a project was written on this machine, as far as the disk can tell. In a repository somebody must have
 * committed here: git notes that beside the history, and a clone brings no such notes. Without one, its manifests must
 * not come out of an archive, which gives new files their old dates.
 */
export function isMadeHere(folder: string): boolean {
  const repository = repositoryOf(folder)
  if (repository && hasCommits(repository)) {
    const log = join(repository, 'logs', 'HEAD')
    return /\tcommit(?: \([\w-]+\))?: /.test(textOf(log)) && !isUnpacked(log)
  }
  return !manifests.some((name) => isUnpacked(join(folder, name)))
}

/**
 * The folder in which git keeps the nearest repository; that of a worktree lies in the main one. A repository of the
 * whole home folder says nothing of a project in it.
 */
function repositoryOf(folder: string): string | undefined {
  for (let at = resolve(folder); ; at = dirname(at)) {
    const entry = join(at, '.git')
    if (existsSync(entry)) {
      const own = resolve(at, /^gitdir: (.+)$/m.exec(textOf(entry))?.[1] ?? entry)
      return resolve(own, textOf(join(own, 'commondir')).trim())
    }
    if (dirname(at) === at || dirname(at) === homeFolder()) return undefined
  }
}

function hasCommits(repository: string): boolean {
  if (existsSync(join(repository, 'packed-refs'))) return true
  try {
    return readdirSync(join(repository, 'refs', 'heads')).length > 0
  } catch {
    return false
  }
}

/** Its content is older than the file: it was unpacked or copied. */
function isUnpacked(file: string): boolean {
  const found = entryAt(file)
  return found !== undefined && found.birthtimeMs - found.mtimeMs > 1000
}

/** Empty when there is no such file. */
function textOf(file: string): string {
  try {
    return statSync(file).isFile() ? readFileSync(file, 'utf8') : ''
  } catch {
    return ''
  }
}
