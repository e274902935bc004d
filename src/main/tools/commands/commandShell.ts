import { getDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { runProgram, type RunOptions, type RunResult } from '../../base/processes/childProcess'
import { outputFolderOf } from '../../workspace/folders/outputFolder'
import { isInteractiveCommand, scaffolderAnswers } from './scaffolders'

export interface ShellExecResult {
  [field: string]: unknown
  success: boolean
  stdout?: string
  stderr?: string
  exitCode?: number
  /** Where the command ran, or would have run. */
  cwd?: string
  error?: string
  /** The notice that an install has nothing to do. */
  output?: string
  placeholderArg?: boolean
  note?: string
  url?: string | null
  devServer?: boolean
  devServerStatus?: 'healthy' | 'compile-error' | 'unreachable'
  devServerDetail?: string
  alreadyRunning?: boolean
}

const isWindows = process.platform === 'win32'
const usualShell = process.platform === 'darwin' ? '/bin/zsh' : '/bin/bash'

const COMMAND_SHELL = isWindows ? 'cmd.exe' : process.env.SHELL || usualShell

/** The call that hands a whole command line to the user's shell. */
export function shellCall(command: string): { program: string; args: string[]; verbatim: boolean } {
  const args = isWindows ? ['/d', '/s', '/c', `"${command}"`] : ['-c', command]
  return { program: COMMAND_SHELL, args, verbatim: isWindows }
}

export function runInShell(command: string, options: RunOptions): Promise<RunResult> {
  const { program, args, verbatim } = shellCall(command)
  const input = isInteractiveCommand(command) ? scaffolderAnswers : undefined
  return runProgram(program, args, { ...options, input, verbatim })
}

/** Why a command was ended from outside; nothing when it ended by itself. */
export function stopText(ended: RunResult['ended'], command: string, timeout?: number): string | undefined {
  const start = command.slice(0, 100)
  switch (ended) {
    case 'exit':
    case 'left':
      return undefined
    case 'timeout':
      return `命令执行超时（${timeout}ms）: ${start}`
    case 'abort':
      return `命令已被中止: ${start}`
    case 'output':
      return `命令输出过多，已终止: ${start}\n请只取需要的部分（如 | tail -n 200），或把输出重定向到文件。`
  }
}

/**
 * What a command finds in its environment beside the program's own. Nobody could close an editor that git
 * opens: without one it takes the text that is there, or asks for `-m`.
 */
export function commandEnvironment(outputDir: string): Record<string, string | undefined> {
  return { ...withoutOwnSettings(), QUORVEL_OUTPUT_DIR: outputDir, GIT_EDITOR: 'true' }
}

/** Where commands put finished files. */
export function commandOutputDir(): string {
  return process.env.QUORVEL_OUTPUT_DIR || outputFolderOf(getDefaultWorkspacePath())
}

/** What npm told this program about itself when it started it would mislead the npm of another project. */
function withoutOwnSettings(): Record<string, undefined> {
  const own =
    /^npm_(?!config_(?:registry|proxy|https_proxy|noproxy|cafile|userconfig|globalconfig|cache|prefix)$)/
  const names = process.env.npm_lifecycle_event
    ? Object.keys(process.env).filter((name) => own.test(name))
    : []
  return Object.fromEntries(names.map((name) => [name, undefined]))
}

const escape = '\u001b'
const bell = '\u0007'
const terminalMarks = [
  `${escape}\\[[0-9;]*[A-Za-z]`,
  `${escape}\\][0-9;]*${bell}`,
  `${escape}\\][0-9;]*${escape}\\\\`,
  `${escape}[=<>]`,
  '[\\u0000-\\u0008\\u000b\\u000c\\u000e-\\u0019]',
].map((pattern) => new RegExp(pattern, 'g'))

/** Takes colours and other orders to a terminal out of a program's output. */
export function cleanTerminalOutput(text: string): string {
  return terminalMarks.reduce((cleaned, mark) => cleaned.replace(mark, ''), text)
}
