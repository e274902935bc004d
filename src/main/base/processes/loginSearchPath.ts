import { runProgram } from './childProcess'
import { joinSearchPaths } from './searchPath'

/**
 * A program started from the macOS Dock or at login doesn't get the search path that the user's shell
 * sets up, and would miss node, git and their like. Called once at start.
 */
export async function adoptLoginSearchPath(): Promise<void> {
  if (process.platform !== 'darwin' || process.env.TERM) return
  const path = await loginSearchPath(process.env.SHELL || '/bin/zsh')
  if (path) process.env.PATH = joinSearchPaths(path, process.env.PATH ?? '')
}

export async function loginSearchPath(shell: string): Promise<string | undefined> {
  const mark = '<search-path>' // the shell's start-up files may print texts of their own
  const command = `printf '%s%s%s' '${mark}' "$PATH" '${mark}'`
  const { stdout } = await runProgram(shell, ['-ilc', command], { timeoutMs: 5000 }).catch(() => ({
    stdout: '',
  }))
  return stdout.split(mark)[1]
}
