import { dirname, join, resolve } from 'node:path'
import { runGit } from '../../../workspace/runGit'
import type { GitEffect } from '../effects/Effect'
import { fixedFolder, unknownPart } from '../reading/words/ShellWord'

type EffectOf<Kind extends GitEffect['kind']> = Extract<GitEffect, { kind: Kind }>

interface AffectedFiles {
  /** Tracked files whose uncommitted changes would be lost. */
  changed: string[]
  deleted: string[]
}

/**
 * Runs git to read from the repository. The settings prevent that it runs other programs, because the user hasn't
 * agreed to anything yet. For example, git would fetch the missing objects of a partial clone.
 */
const readFromGit = (folder: string, ...args: string[]) =>
  runGit(args, { folder, env: { LC_ALL: 'C', GIT_NO_LAZY_FETCH: '1' } })

/** Returns the trimmed output, or an empty text if git fails. */
const tryReadFromGit = (folder: string, ...args: string[]) =>
  readFromGit(folder, ...args).then(
    (output) => output.trim(),
    () => '',
  )

/** Returns the files of a folder that git would delete or overwrite. */
export async function filesAffectedByGit(
  effect: EffectOf<'clean' | 'restore'>,
  folder: string,
  isTrackingChanged: boolean,
): Promise<AffectedFiles> {
  const isDeleting = effect.kind === 'clean' || effect.dropsAdded
  const anything = { changed: [], deleted: isDeleting ? [join(folder, unknownPart)] : [] }
  // The result would be wrong if the command line itself changes before which files git tracks.
  if (isTrackingChanged && isDeleting) return anything
  try {
    if (effect.kind === 'clean') return { changed: [], deleted: await filesToClean(effect, folder) }
    return await filesToRestore(effect, folder)
  } catch {
    return anything
  }
}

async function filesToClean({ chosenBy }: EffectOf<'clean'>, folder: string): Promise<string[]> {
  const plainNames = ['-c', 'core.quotePath=false']
  const output = await readFromGit(folder, ...plainNames, 'clean', '--dry-run', ...chosenBy.map(withPatterns))
  return Array.from(output.matchAll(/^Would remove (.*)$/gm), ([, name = '']) =>
    resolve(folder, name.startsWith('"') ? (JSON.parse(name) as string) : name),
  )
}

async function filesToRestore(
  { paths, dropsAdded }: EffectOf<'restore'>,
  folder: string,
): Promise<AffectedFiles> {
  const top = (await readFromGit(folder, 'rev-parse', '--show-toplevel')).trimEnd()
  const list = async (...args: string[]) => {
    const output = await readFromGit(folder, ...args, '--name-only', '-z', '--', ...paths.map(withPatterns))
    return output.split('\0').flatMap((name) => (name ? [resolve(top, name)] : []))
  }
  const hasCommits = await tryReadFromGit(folder, 'rev-parse', '--verify', 'HEAD')
  const added = ['diff-index', '--cached', '--diff-filter=A', hasCommits ? 'HEAD' : emptyTree]
  return {
    changed: await list(...(await withoutFilters(folder)), 'diff-files', '--ignore-submodules=all'),
    deleted: dropsAdded ? await list(...added) : [],
  }
}

/** Whether git tracks a file at or below a path. */
export async function isTracked(path: string): Promise<boolean> {
  return (
    (await tryReadFromGit(dirname(fixedFolder(path) ?? '/'), 'ls-files', '--', withPatterns(path))) !== ''
  )
}

/** Whether commits would be lost, because no other branch, tag or known remote branch contains them. */
export async function dropsCommits({ branch, to }: EffectOf<'commits'>, folder: string): Promise<boolean> {
  if (/[*\uFFFC]/.test(branch)) return true // only known at runtime
  const name =
    branch === 'HEAD' ? await tryReadFromGit(folder, 'symbolic-ref', '--quiet', '--short', 'HEAD') : branch
  const target = to && (await tryReadFromGit(folder, 'rev-parse', '--verify', `${to}^{commit}`))
  const others = [...(name ? [`--exclude=${name}`] : []), '--branches', '--remotes', '--tags']
  const wanted = [branch, '--not', ...(target ? [target] : []), ...others]
  return (await tryReadFromGit(folder, 'rev-list', '--max-count=1', ...wanted)) !== ''
}

const emptyTree = '4b825dc642cb6eb9a060e54bf8d69288fbee4904'

const withPatterns = (path: string) => path.replaceAll(unknownPart, '*')

/**
 * Returns settings that disable filters, because git runs them to compare files, and a repository can define any
 * program as a filter.
 */
async function withoutFilters(folder: string): Promise<string[]> {
  const output = await tryReadFromGit(folder, 'config', '-z', '--name-only', '--get-regexp', '^filter\\.')
  const names = output.split('\0').filter(Boolean)
  return names.flatMap((name) => ['-c', `${name}=${name.endsWith('.required') ? 'false' : ''}`])
}
