import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'
import { foldersUpFrom } from '../../base/files/paths'
import { runGit } from '../runGit'

/** Enough files to find the commit that contains all changes. */
const mostFiles = 200

/**
 * Runs an undo. Also returns the commit that still contains the undone changes, if there is one: an undo changes the
 * files on the disk, but never the repository.
 */
export async function undoBesideGit<Undone>(
  all: readonly string[],
  undo: () => Promise<Undone>,
): Promise<{ undone: Undone; commit?: string }> {
  const files = all.slice(0, mostFiles)
  const before = await changedFiles(files)
  const writtenAt = new Map(files.map((file) => [file, entryAt(file)?.mtimeMs ?? 0]))
  const undone = await undo()
  if (!before) return { undone }
  const after = await changedFiles(files)
  const differing = [...(after ?? [])].filter((name) => !before.has(name))
  const restored = files.filter((file) =>
    differing.some((name) => file.replaceAll('\\', '/').endsWith(`/${name}`)),
  )
  if (restored.length === 0) return { undone }
  const [commit = '', seconds] =
    (await git(restored, 'log', '-1', '--format=%h %ct'))?.trim().split(' ') ?? []
  // A file that git itself has reset was written after its commit.
  const isCommitted = restored.some((file) => writtenAt.get(file)! < (Number(seconds) + 1) * 1000)
  return { undone, ...(commit && isCommitted && { commit }) }
}

/** Returns the files that differ from the last commit; undefined outside a repository. */
async function changedFiles(files: readonly string[]): Promise<Set<string> | undefined> {
  const status = await git(files, 'status', '--porcelain', '-z', '--no-renames', '--untracked-files=all')
  return status === undefined ? undefined : new Set(status.split('\0').map((line) => line.slice(3)))
}

async function git(files: readonly string[], ...args: string[]): Promise<string | undefined> {
  const [first] = files
  // The file may have been deleted with its folder.
  const folder = first && foldersUpFrom(dirname(first)).find((path) => existsSync(path))
  if (!folder) return undefined
  return runGit(args, { folder, paths: files, timeoutMs: 5000 }).catch(() => undefined)
}
