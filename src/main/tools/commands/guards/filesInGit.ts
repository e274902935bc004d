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

/** What git would take away from the files of a folder. It is asked by commands that run no program of the repository's. */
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
  const args = ['-c', 'core.quotePath=false', 'clean', '--dry-run', ...chosenBy.map(withPatterns)]
  const told = await runGit(args, { folder, env: { LC_ALL: 'C' } })
  return Array.from(told.matchAll(/^Would remove (.*)$/gm), ([, name = '']) =>
    resolve(folder, name.startsWith('"') ? (JSON.parse(name) as string) : name),
  )
}

async function filesToRestore(
  { paths, dropsAdded }: EffectOf<'restore'>,
  folder: string,
): Promise<TakenFiles> {
  const top = (await runGit(['rev-parse', '--show-toplevel'], { folder })).trimEnd()
  const list = async (...args: string[]) => {
    const told = await runGit([...args, '--name-only', '-z', '--', ...paths.map(withPatterns)], { folder })
    return told.split('\0').flatMap((name) => (name ? [resolve(top, name)] : []))
  }
  const hasCommits = await runGit(['rev-parse', '--verify', 'HEAD'], { folder }).catch(() => '')
  const added = ['diff-index', '--cached', '--diff-filter=A', hasCommits ? 'HEAD' : emptyTree]
  return {
    changed: await list(...(await withoutFilters(folder)), 'diff-files', '--ignore-submodules=all'),
    deleted: dropsAdded ? await list(...added) : [],
  }
}

/** Whether git holds something at or below a path. */
export async function isTracked(path: string): Promise<boolean> {
  const folder = dirname(fixedFolder(path) ?? '/')
  return runGit(['ls-files', '--', withPatterns(path)], { folder }).then(
    (told) => told !== '',
    () => false, // it is no repository
  )
}

/** Whether commits would be left that no other branch or tag holds, nor a server as it was last seen. */
export async function dropsCommits({ branch, to }: EffectOf<'commits'>, folder: string): Promise<boolean> {
  if (/[*\uFFFC]/.test(branch)) return true // only the running shell knows which
  const ask = (...args: string[]) =>
    runGit(args, { folder }).then(
      (told) => told.trim(),
      () => '',
    )
  const name = branch === 'HEAD' ? await ask('symbolic-ref', '--quiet', '--short', 'HEAD') : branch
  const target = to && (await ask('rev-parse', '--verify', `${to}^{commit}`))
  const others = [...(name ? [`--exclude=${name}`] : []), '--branches', '--remotes', '--tags']
  return (
    (await ask('rev-list', '--max-count=1', branch, '--not', ...(target ? [target] : []), ...others)) !== ''
  )
}

const emptyTree = '4b825dc642cb6eb9a060e54bf8d69288fbee4904'

const withPatterns = (path: string) => path.replaceAll(unknownPart, '*')

/** To compare files, git runs filters that a repository's settings may name. */
async function withoutFilters(folder: string): Promise<string[]> {
  const told = await runGit(['config', '-z', '--name-only', '--get-regexp', '^filter\\.'], { folder }).catch(
    () => '', // there are none
  )
  const names = told.split('\0').filter(Boolean)
  return names.flatMap((name) => ['-c', `${name}=${name.endsWith('.required') ? 'false' : ''}`])
}
