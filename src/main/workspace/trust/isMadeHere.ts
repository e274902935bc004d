import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'
import { homeFolder } from '../../base/program/appFolders'

/** Files that name the programs of a project, or that were written when its packages were installed. */
const manifests =
  `package.json package-lock.json yarn.lock pnpm-lock.yaml node_modules/.package-lock.json node_modules/.yarn-integrity
  node_modules/.modules.yaml tsconfig.json pyproject.toml setup.py go.mod Cargo.toml pom.xml build.gradle
  build.gradle.kts Makefile`.split(/\s+/)

/**
 * Guesses whether a project was created on this machine. In a repository, somebody must have committed here: git
 * records that outside the history, so a clone doesn't have it. Without a repository, the manifests must not come
 * from an archive, which gives new files old modification times.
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
 * Returns the folder in which git stores the nearest repository; for a worktree, that of the main repository. A
 * repository of the whole home folder is ignored, because it says nothing about a project in it.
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

/** Whether a file's content is older than the file, because it was unpacked or copied. */
function isUnpacked(file: string): boolean {
  const found = entryAt(file)
  return found !== undefined && found.birthtimeMs - found.mtimeMs > 1000
}

/** Returns an empty text if the file doesn't exist. */
function textOf(file: string): string {
  try {
    return statSync(file).isFile() ? readFileSync(file, 'utf8') : ''
  } catch {
    return ''
  }
}
