import { resolve } from 'node:path'
import { findProgram, isProgram, programNames } from './findProgram'

interface Command {
  program: string
  args: readonly string[]
  /** Whether the arguments are already quoted. */
  verbatim?: boolean
}

/**
 * Returns how to start a program. On Windows, batch files such as `npm.cmd` need the command interpreter, which would
 * treat some characters in the arguments as commands, so these are escaped.
 */
export function windowsCommand(
  program: string,
  args: readonly string[],
  cwd: string | undefined,
  env: NodeJS.ProcessEnv,
): Command {
  if (process.platform !== 'win32') return { program, args }
  const file = locate(program, cwd ?? process.cwd(), env)
  return file && /\.(cmd|bat)$/i.test(file)
    ? batchCommand(file, args, env.ComSpec)
    : { program: file ?? program, args }
}

export function batchCommand(file: string, args: readonly string[], interpreter = 'cmd.exe'): Command {
  if (args.some((arg) => /[\r\n\0]/.test(arg))) throw new Error(`${file}：参数中不能包含换行`)
  // Escaped twice, because the batch file passes its arguments to another command.
  const line = [
    escapeForInterpreter(file),
    ...args.map((arg) => escapeForInterpreter(escapeForInterpreter(quote(arg)))),
  ]
  return { program: interpreter, args: ['/d', '/s', '/c', `"${line.join(' ')}"`], verbatim: true }
}

function quote(arg: string): string {
  return `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, '$1$1')}"`
}

function escapeForInterpreter(text: string): string {
  return text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&')
}

/** Finds a program: a path is relative to the working folder, and a plain name is looked up on the search path. */
function locate(program: string, cwd: string, env: NodeJS.ProcessEnv): string | undefined {
  if (!/[\\/]/.test(program)) return findProgram(program, env)
  return programNames(program, env)
    .map((name) => resolve(cwd, name))
    .find(isProgram)
}
