import { resolve } from 'node:path'
import { findProgram, isProgram, programNames } from './findProgram'

interface Command {
  program: string
  args: readonly string[]
  /** The arguments are quoted already. */
  verbatim?: boolean
}

/**
 * Windows starts `npm.cmd` and its like only through its command interpreter, which would read some
 * characters of the arguments as commands: they are escaped here.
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
  // Once for the interpreter, once more because the batch file hands its arguments on.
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

/** A path is meant from the working folder; a bare name lies on the search path. */
function locate(program: string, cwd: string, env: NodeJS.ProcessEnv): string | undefined {
  if (!/[\\/]/.test(program)) return findProgram(program, env)
  return programNames(program, env)
    .map((name) => resolve(cwd, name))
    .find(isProgram)
}
