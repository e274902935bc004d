import { shellQuoted } from '../../../base/text/shellQuoted'
import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { constants, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { runProgram, startProgram } from '../../../base/processes/childProcess'
import { findProgram } from '../../../base/processes/findProgram'
import { extendSearchPath } from '../../../base/processes/searchPath'
import { USER_SHELL } from '../../../base/processes/userShell'
import { OutputDecoder } from '../../../workspace/files/OutputDecoder'
import type { Exited, Serving, Stopped } from '../commandOutcome'
import { confined, type Confinement } from '../sandbox/landlock'
import type { Command, RunInFolder, RunOptions } from '../types'
import { commandEnvironment } from './commandEnvironment'
import { findScaffolder, scaffolderAnswers } from './scaffolders'
import { cleanTerminalOutput } from './cleanTerminalOutput'
import { onOneLine } from './onOneLine'

const isWindows = process.platform === 'win32'
/** Whether the shell can report its last working directory. Shells such as csh don't support the syntax. */
const canReportFolder = isWindows || /\/(?:ba|z|da|k|a|fi)?sh$/.test(USER_SHELL)

/** Whether the shell keeps the exit codes of all commands that were joined by pipes. */
const knowsPipes = /\/(?:ba|z)sh$/.test(USER_SHELL)

/** Runs a command until it ends, is aborted or has timed out. */
export async function launchCommand(
  command: Command,
  { folder, env, outputDir, confinement, untilServing, ...options }: RunInFolder,
): Promise<Exited | Stopped | Serving> {
  const folderFile = typeof command === 'string' && canReportFolder ? newFolderFile() : undefined
  const { program, args, verbatim, input } = programCallOf(command, confinement, folderFile)
  let url: string | null = null
  const {
    ended,
    exitCode,
    pid: group,
    ...output
  } = await runProgram(program, args, {
    ...options,
    ...{ cwd: folder, verbatim, input, isCommand: true },
    newDecoder: () => new OutputDecoder(),
    env: { ...commandEnvironment(outputDir), PWD: folder, ...env },
    untilLeft: untilServing && (async (pid) => (url = await untilServing(pid))),
  })
  const report = readReport(folderFile)
  const stdout = cleanTerminalOutput(output.stdout)
  const stderr = cleanTerminalOutput(output.stderr)
  if (ended === 'exit') return { kind: 'exited', exitCode, stdout, stderr, group, ...report }
  if (ended === 'left') return { kind: 'serving', url, stdout: stdout + stderr }
  return { kind: 'stopped', by: ended, reason: stopText(ended, command, options), stdout, stderr }
}

/** Starts a command that keeps running. The caller has to stop it with `killProcessTree`. */
export function startCommand(
  command: string,
  { folder, env, outputDir, confinement }: RunInFolder,
): ChildProcess {
  const { program, args, verbatim, input } = programCallOf(command, confinement)
  const child = startProgram(program, args, {
    ...{ cwd: folder, verbatim, isCommand: true },
    env: { ...commandEnvironment(outputDir), ...env },
  })
  // The input stays open, because some servers exit when it is closed.
  child.stdin?.on('error', () => {})
  if (input) child.stdin?.write(input)
  return child
}

const backgroundExample = isWindows ? '' : '（如 nohup 命令 > run.log 2>&1 &）'

/** Explains why a command was stopped. */
export function stopText(by: Stopped['by'], command: Command, { timeoutMs }: RunOptions = {}): string {
  const start = (typeof command === 'string' ? command : command.program).slice(0, 100)
  switch (by) {
    case 'timeout':
      return `命令执行超时（${timeoutMs}ms）: ${start}\n以上是到此为止的输出。要运行更久，请给出更大的 timeout，或放到后台并把输出写进文件，之后再查看${backgroundExample}。`
    case 'abort':
      return `命令已被中止: ${start}`
    case 'output':
      return `命令输出过多，已终止: ${start}\n请只取需要的部分（如 | tail -n 200），或把输出重定向到文件。`
  }
}

/**
 * Returns how to start a command. A command line is run by the user's shell, which writes its last working directory
 * to a file.
 */
function programCallOf(command: Command, confinement: Confinement | undefined, folderFile?: string) {
  const call = plainCallOf(command, folderFile)
  // A missing program is started without the sandbox, because the error message is clearer then.
  const isMissing =
    !/[\\/]/.test(call.program) && !findProgram(call.program, { PATH: extendSearchPath(process.env.PATH) })
  return confinement && !isMissing ? { ...call, ...confined(call, confinement) } : call
}

function plainCallOf(command: Command, folderFile?: string) {
  if (typeof command !== 'string') return { ...command, verbatim: false, input: undefined }
  const text = isWindows ? onOneLine(command) : command
  const line = folderFile ? withFolderReport(text, folderFile) : text
  return {
    program: USER_SHELL,
    args: isWindows ? ['/d', '/s', '/c', `"${line}"`] : ['-c', line],
    verbatim: isWindows,
    input: findScaffolder(command) ? scaffolderAnswers : undefined,
  }
}

function newFolderFile(): string {
  return join(privateTempFolder('folders'), randomUUID())
}

function withFolderReport(line: string, file: string): string {
  // In Unicode, because the console's code page would change or drop some letters of the folder's name.
  if (isWindows) return `${line} && "%ComSpec%" /d /u /c cd > "${file}"`
  const statuses = knowsPipes ? '"${PIPESTATUS[*]}${pipestatus[*]}"' : ''
  // The trap also works if the line ends with "exit", a comment or an error.
  return `trap ${shellQuoted(`{ echo ${statuses}; pwd; } > ${shellQuoted(file)}`)} EXIT; ${line}`
}

function readReport(file: string | undefined): Pick<Exited, 'folder' | 'exitCodeBeforePipe'> {
  if (!file) return {}
  const text = reportIn(file).replace(/\r?\n$/, '')
  rmSync(file, { force: true })
  if (isWindows) return text ? { folder: text } : {}
  const [statuses = '', ...rest] = text.split('\n')
  const folder = rest.join('\n')
  const exitCodes = statuses.split(' ').map(Number).slice(0, -1)
  const exitCodeBeforePipe = exitCodes.find((code) => code !== 0 && code !== closedPipe)
  return { ...(folder && { folder }), ...(exitCodeBeforePipe && { exitCodeBeforePipe }) }
}

/** Reads a report. The command could have put a link to another file there, or a pipe, for which this program would wait. */
function reportIn(file: string): string {
  const flag = isWindows ? 'r' : constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK
  try {
    return readFileSync(file, { encoding: isWindows ? 'utf16le' : 'utf8', flag: flag as string })
  } catch {
    return ''
  }
}

/** The exit code of a program whose reader, such as `head`, has read enough. */
const closedPipe = 141
