import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'
import { homeFolder } from '../../base/program/appFolders'

/** Files that name the programs of a project, or that were written when its packages were installed. */
const manifests =
  `package.json package-lock.json yarn.lock pnpm-lock.yaml node_modules/.package-lock.json node_modules/.yarn-integrity
  node_modules/.modules.yaml tsconfig.json pyproject.toml setup.py go.mod Cargo.toml pom.xml build.gradle
  build.gradle.kts Makefile node_modules .git .git/HEAD .git/config`.split(/\s+/)

/** Package managers write one of these files. */
const installRecords = ['.package-lock.json', '.yarn-integrity', '.modules.yaml']

/**
 * Guesses whether a project was created on this machine. In a repository, somebody must have committed here: git
 * records that outside the history, so a clone doesn't have it. The manifests of the folder and its parents must not
 * come from an archive. A repository of the whole home folder is ignored, because it says nothing about a project in
 * it.
 */
export function isMadeHere(folder: string): boolean {
  for (let at = resolve(folder); ; at = dirname(at)) {
    if (manifests.some((name) => isUnpacked(join(at, name))) || hasUnknownPackages(at)) return false
    const repository = repositoryIn(at)
    if (repository && hasCommits(repository)) return hasOwnCommit(repository)
    if (repository || dirname(at) === at || dirname(at) === homeFolder()) return true
  }
}

/** Returns the folder in which git stores a repository; for a worktree, that of the main repository. */
function repositoryIn(folder: string): string | undefined {
  const entry = join(folder, '.git')
  if (!existsSync(entry)) return undefined
  const own = resolve(folder, /^gitdir: (.+)$/m.exec(textOf(entry))?.[1] ?? entry)
  return resolve(own, textOf(join(own, 'commondir')).trim())
}

/** Whether a folder contains packages that nobody has installed here. */
function hasUnknownPackages(folder: string): boolean {
  const packages = join(folder, 'node_modules')
  const known = [join(folder, 'package.json'), ...installRecords.map((name) => join(packages, name))]
  return existsSync(packages) && !known.some((path) => existsSync(path))
}

/** A commit soon after cloning doesn't count, because the agent may have made both with one command. */
function hasOwnCommit(repository: string): boolean {
  const log = join(repository, 'logs', 'HEAD')
  const entries = Array.from(
    textOf(log).matchAll(/ (\d+) [+-]\d{4}\t(clone|commit)(?: \([\w-]+\))?: /g),
    ([, time, kind]) => ({ time: Number(time), kind }),
  )
  const clonedAt = entries.find(({ kind }) => kind === 'clone')?.time ?? -Infinity
  return entries.some(({ kind, time }) => kind === 'commit' && time - clonedAt > 3600) && !isUnpacked(log)
}

function hasCommits(repository: string): boolean {
  if (['packed-refs', 'reftable'].some((name) => existsSync(join(repository, name)))) return true
  try {
    return readdirSync(join(repository, 'refs', 'heads')).length > 0
  } catch {
    return false
  }
}

/**
 * Whether a file was unpacked or copied: then its modification time was set, to one before the file was created or
 * after its last real change.
 */
function isUnpacked(file: string): boolean {
  const found = entryAt(file)
  if (!found) return false
  const { birthtimeMs, mtimeMs, ctimeMs } = found
  return (birthtimeMs || ctimeMs) - mtimeMs > 1000 || mtimeMs - ctimeMs > 1000
}

/** Returns an empty text if the file doesn't exist. */
function textOf(file: string): string {
  try {
    return statSync(file).isFile() ? readFileSync(file, 'utf8') : ''
  } catch {
    return ''
  }
}
