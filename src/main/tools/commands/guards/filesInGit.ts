import { dirname, join, resolve } from 'node:path'
import { runGit } from '../../../workspace/runGit'
import type { GitEffect } from '../effects/Effect'
import { fixedFolder, unknownPart } from '../reading/words/ShellWord'

type EffectOf<Kind extends GitEffect['kind']> = Extract<GitEffect, { kind: Kind }>

interface TakenFiles {
  /** Tracked files whose changes git would discard. */
  changed: string[]
  deleted: string[]
}

/**
 * Asks git without running any program that the repository's settings name: nobody has agreed to anything yet. What a
 * partial clone lacks would be fetched by one.
 */
const ask = (folder: string, ...args: string[]) =>
  runGit(args, { folder, env: { LC_ALL: 'C', GIT_NO_LAZY_FETCH: '1' } })

/** The same where nothing is an answer, too. */
const tryToAsk = (folder: string, ...args: string[]) =>
  ask(folder, ...args).then(
    (told) => told.trim(),
    () => '',
  )

/** What git would take away from the files of a folder. */
export async function filesTakenByGit(
  effect: EffectOf<'clean' | 'restore'>,
  folder: string,
  isTrackingChanged: boolean,
): Promise<TakenFiles> {
  const isDeleting = effect.kind === 'clean' || effect.dropsAdded
  const anything = { changed: [], deleted: isDeleting ? [join(folder, unknownPart)] : [] }
  // The line itself says first which files git tracks, or makes the repository.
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
  const told = await ask(folder, ...plainNames, 'clean', '--dry-run', ...chosenBy.map(withPatterns))
  return Array.from(told.matchAll(/^Would remove (.*)$/gm), ([, name = '']) =>
    resolve(folder, name.startsWith('"') ? (JSON.parse(name) as string) : name),
  )
}

async function filesToRestore(
  { paths, dropsAdded }: EffectOf<'restore'>,
  folder: string,
): Promise<TakenFiles> {
  const top = (await ask(folder, 'rev-parse', '--show-toplevel')).trimEnd()
  const list = async (...args: string[]) => {
    const told = await ask(folder, ...args, '--name-only', '-z', '--', ...paths.map(withPatterns))
    return told.split('\0').flatMap((name) => (name ? [resolve(top, name)] : []))
  }
  const hasCommits = await tryToAsk(folder, 'rev-parse', '--verify', 'HEAD')
  const added = ['diff-index', '--cached', '--diff-filter=A', hasCommits ? 'HEAD' : emptyTree]
  return {
    changed: await list(...(await withoutFilters(folder)), 'diff-files', '--ignore-submodules=all'),
    deleted: dropsAdded ? await list(...added) : [],
  }
}

/** Whether git holds something at or below a path. */
export async function isTracked(path: string): Promise<boolean> {
  return (await tryToAsk(dirname(fixedFolder(path) ?? '/'), 'ls-files', '--', withPatterns(path))) !== ''
}

/** Whether commits would be left that no other branch or tag holds, nor a server as it was last seen. */
export async function dropsCommits({ branch, to }: EffectOf<'commits'>, folder: string): Promise<boolean> {
  if (/[*\uFFFC]/.test(branch)) return true // only the running shell knows which
  const name =
    branch === 'HEAD' ? await tryToAsk(folder, 'symbolic-ref', '--quiet', '--short', 'HEAD') : branch
  const target = to && (await tryToAsk(folder, 'rev-parse', '--verify', `${to}^{commit}`))
  const others = [...(name ? [`--exclude=${name}`] : []), '--branches', '--remotes', '--tags']
  const wanted = [branch, '--not', ...(target ? [target] : []), ...others]
  return (await tryToAsk(folder, 'rev-list', '--max-count=1', ...wanted)) !== ''
}

const emptyTree = '4b825dc642cb6eb9a060e54bf8d69288fbee4904'

const withPatterns = (path: string) => path.replaceAll(unknownPart, '*')

/** To compare files, git runs filters that a repository's settings may name. */
async function withoutFilters(folder: string): Promise<string[]> {
  const told = await tryToAsk(folder, 'config', '-z', '--name-only', '--get-regexp', '^filter\\.')
  const names = told.split('\0').filter(Boolean)
  return names.flatMap((name) => ['-c', `${name}=${name.endsWith('.required') ? 'false' : ''}`])
}
