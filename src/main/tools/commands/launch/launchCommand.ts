import type { ChildProcess } from 'node:child_process'
import { runProgram, startProgram } from '../../../base/processes/childProcess'
import type { Exited, Serving, Stopped } from '../commandOutcome'
import type { Command, RunInFolder, RunOptions } from '../types'
import { commandEnvironment } from './commandEnvironment'
import { isInteractiveCommand, scaffolderAnswers } from './scaffolders'
import { cleanTerminalOutput } from './cleanTerminalOutput'

const isWindows = process.platform === 'win32'
const usualShell = process.platform === 'darwin' ? '/bin/zsh' : '/bin/bash'
const COMMAND_SHELL = isWindows ? 'cmd.exe' : process.env.SHELL || usualShell

interface LaunchOptions extends RunInFolder {
  /** Answers with its address once the command turns out to be a server: then nobody waits any longer. */
  untilServing?: (pid: number) => Promise<string>
}

/** Runs a command to its end, until its time is up, or until the user has had enough of it. */
export async function launchCommand(
  command: Command,
  { folder, env, outputDir, untilServing, ...options }: LaunchOptions,
): Promise<Exited | Stopped | Serving> {
  const { program, args, verbatim, input } = callOf(command)
  let url: string | null = null
  const { ended, exitCode, ...output } = await runProgram(program, args, {
    ...options,
    ...{ cwd: folder, verbatim, input },
    env: { ...commandEnvironment(outputDir), ...env },
    untilLeft: untilServing && (async (pid) => (url = await untilServing(pid))),
  })
  const stdout = cleanTerminalOutput(output.stdout)
  const stderr = cleanTerminalOutput(output.stderr)
  if (ended === 'exit') return { kind: 'exited', exitCode, stdout, stderr }
  if (ended === 'left') return { kind: 'serving', url, stdout: stdout + stderr }
  return { kind: 'stopped', by: ended, reason: stopText(ended, command, options), stdout, stderr }
}

/** Starts a command that goes on running. The caller owns it and ends it with `killProcessTree`. */
export function startCommand(command: string, { folder, env, outputDir }: RunInFolder): ChildProcess {
  const { program, args, verbatim, input } = callOf(command)
  const child = startProgram(program, args, {
    ...{ cwd: folder, verbatim },
    env: { ...commandEnvironment(outputDir), ...env },
  })
  // It stays open: some servers end with their input.
  child.stdin?.on('error', () => {})
  if (input) child.stdin?.write(input)
  return child
}

/** Why a command was ended from outside. */
export function stopText(by: Stopped['by'], command: Command, { timeoutMs }: RunOptions = {}): string {
  const start = (typeof command === 'string' ? command : command.program).slice(0, 100)
  switch (by) {
    case 'timeout':
      return `命令执行超时（${timeoutMs}ms）: ${start}`
    case 'abort':
      return `命令已被中止: ${start}`
    case 'output':
      return `命令输出过多，已终止: ${start}\n请只取需要的部分（如 | tail -n 200），或把输出重定向到文件。`
  }
}

/** A whole line is handed to the user's shell. */
function callOf(command: Command) {
  if (typeof command !== 'string') return { ...command, verbatim: false, input: undefined }
  return {
    program: COMMAND_SHELL,
    args: isWindows ? ['/d', '/s', '/c', `"${command}"`] : ['-c', command],
    verbatim: isWindows,
    input: isInteractiveCommand(command) ? scaffolderAnswers : undefined,
  }
}
