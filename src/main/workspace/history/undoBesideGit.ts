import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { runGit } from '../runGit'

/**
 * Runs an undo, and returns the commit that still holds what it has taken back: undoing changes the file on the disk,
 * never the repository.
 */
export async function undoBesideGit<Undone>(
  file: string,
  undo: () => Promise<Undone>,
): Promise<{ undone: Undone; commit?: string }> {
  const isUnchanged = async () => (await git(file, 'status', '--porcelain', '--ignored'))?.trim() === ''
  const wasCommitted = await isUnchanged()
  const undone = await undo()
  if (!wasCommitted || (await isUnchanged())) return { undone }
  const commit = (await git(file, 'log', '-1', '--format=%h'))?.trim()
  return { undone, ...(commit && { commit }) }
}

/** Undefined outside a repository. */
async function git(file: string, ...args: string[]): Promise<string | undefined> {
  const folder = nearestFolder(file)
  return runGit(args, { folder, paths: [file], timeoutMs: 5000 }).catch(() => undefined)
}

/** The file may have gone with its folder. */
function nearestFolder(file: string): string {
  let folder = dirname(file)
  while (!existsSync(folder) && dirname(folder) !== folder) folder = dirname(folder)
  return folder
}
