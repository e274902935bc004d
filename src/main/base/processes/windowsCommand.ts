import { extname, resolve } from 'node:path'
import { isFile } from '../files/fileEntry'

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
  const file = findProgram(program, cwd ?? process.cwd(), env)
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

function findProgram(program: string, cwd: string, env: NodeJS.ProcessEnv): string | undefined {
  const endings = extname(program) ? ['', ...programEndings(env)] : programEndings(env)
  const folders = /[\\/]/.test(program) ? [cwd] : (env.PATH ?? '').split(';').filter(Boolean)
  for (const folder of folders)
    for (const ending of endings) {
      const file = resolve(folder, program + ending)
      if (isFile(file)) return file
    }
  return undefined
}

function programEndings(env: NodeJS.ProcessEnv): string[] {
  return (env.PATHEXT ?? '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean)
}
