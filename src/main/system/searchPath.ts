import { execFile } from 'node:child_process'
import { delimiter } from 'node:path'

const usualFolders = [
  '/usr/local/bin',
  '/opt/homebrew/bin',
  '/usr/bin',
  '/bin',
  '/usr/sbin',
  '/sbin',
  '/usr/local/share/npm/bin',
]

/** Adds the folders where programs usually lie to a PATH value. */
export function extendSearchPath(path: string | undefined): string {
  return join(path ?? '', usualFolders)
}

/**
 * A program started from the macOS Dock or at login doesn't get the search path that the user's shell
 * sets up, and would miss node, git and their like. Called once at start.
 */
export async function adoptLoginSearchPath(): Promise<void> {
  if (process.platform !== 'darwin' || process.env.TERM) return
  const path = await loginSearchPath(process.env.SHELL || '/bin/zsh')
  if (path) process.env.PATH = join(path, (process.env.PATH ?? '').split(delimiter))
}

export function loginSearchPath(shell: string): Promise<string | undefined> {
  const mark = '<search-path>' // start-up files may print texts of their own
  const command = `printf '%s%s%s' '${mark}' "$PATH" '${mark}'`
  return new Promise((resolve) => {
    execFile(shell, ['-ilc', command], { timeout: 5000 }, (_error, stdout) => resolve(stdout.split(mark)[1]))
  })
}

function join(path: string, more: string[]): string {
  const folders = path.split(delimiter).filter(Boolean)
  return [...folders, ...more.filter((folder) => folder && !folders.includes(folder))].join(delimiter)
}
