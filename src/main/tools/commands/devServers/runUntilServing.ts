/*
 * Runs a command while a watch reads its output and can report it as serving before it ends.
 * Servers registered for the same folder and command are ended first, so that a repeated command
 * replaces its predecessor. After a serving or exited outcome, the process group is handed to
 * `backgroundProcesses`; other outcomes are returned unchanged.
 */
import { launchCommand } from '../launch/launchCommand'
import { runsInBackground } from '../reading/lineShape'
import type { CommandOutcome } from '../commandOutcome'
import type { RunInFolder } from '../types'
import type { BackgroundProcesses } from './BackgroundProcesses'
import { ServerWatch } from './ServerWatch'

interface Run extends RunInFolder {
  backgroundProcesses: BackgroundProcesses
}

const maxOutputLength = 5_242_880

/** Runs a command until it ends or turns out to be a server. */
export async function runUntilServing(
  command: string,
  { backgroundProcesses, ...options }: Run,
): Promise<CommandOutcome> {
  await backgroundProcesses.endServersOf(options.folder, command)
  const watch = new ServerWatch(command)
  const outcome = await launchCommand(command, {
    ...options,
    maxOutput: options.maxOutput ?? maxOutputLength,
    // The caller's own handler still gets each text, before the watch reads it.
    onOutput(text, from) {
      options.onOutput?.(text, from)
      watch.read(text)
    },
    untilServing: (pid) => watch.untilServes(pid),
  }).finally(() => watch.end())
  const isServing = outcome.kind === 'serving'
  if (!isServing && outcome.kind !== 'exited') return outcome
  const isLeft = await backgroundProcesses.add(watch.group, options.folder, command)
  if (isServing) return { ...outcome, note: noteOf(outcome.url) }
  // A command that exited can still have left a server behind. That is only looked into if
  // something of its group is left, it exited with 0 and its line runs something in the
  // background.
  if (!isLeft || outcome.exitCode !== 0 || !runsInBackground(command)) return outcome
  const url = await watch.findBackgroundServer()
  const { stdout, stderr } = outcome
  return url ? { kind: 'serving', url, stdout: stdout + stderr, note: noteOf(url) } : outcome
}

function noteOf(url: string | null): string {
  return `服务正在后台运行，访问地址: ${url}。再次执行同一条命令会先关闭它。`
}
