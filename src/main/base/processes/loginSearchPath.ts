import { runProgram } from './childProcess'
import { joinSearchPaths } from './searchPath'

/**
 * Uses the search path that the user's login shell sets up. A program that was started from the macOS Dock or at
 * login lacks it, and would not find node or git. Called once at startup.
 */
export async function applyLoginSearchPath(): Promise<void> {
  if (process.platform !== 'darwin' || process.env.TERM) return
  const path = await loginSearchPath(process.env.SHELL || '/bin/zsh')
  if (path) process.env.PATH = joinSearchPaths(path, process.env.PATH ?? '')
}

export async function loginSearchPath(shell: string): Promise<string | undefined> {
  const mark = '<search-path>' // the shell's startup files may print texts too
  const command = `printf '%s%s%s' '${mark}' "$PATH" '${mark}'`
  const { stdout } = await runProgram(shell, ['-ilc', command], { timeoutMs: 5000 }).catch(() => ({
    stdout: '',
  }))
  return stdout.split(mark)[1]
}
