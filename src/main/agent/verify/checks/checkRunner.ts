import { messageOf } from '../../../../shared/result'
import { killProcessTree } from '../../../base/processes/processTree'
import { summaryOf } from '../../../tools/commands/commandOutcome'
import { reachOfUnasked } from '../../../tools/consent/reachOfUnasked'
import { ServerWatch } from '../../../tools/commands/devServers/ServerWatch'
import type { runCommand } from '../../../tools/commands/runCommand'
import type { Command, CommandPlace } from '../../../tools/commands/types'
import type { MayConnect } from '../../../tools/registry/types'
import { mayReach } from '../../calls/guards/connectionsOf'
import { runningTask } from '../../task/runningTasks'
import type { ProjectCopy } from '../project/ProjectCopy'

/** The outcome of running one of the project's own tools. Only `exited` means that the tool came to a result. */
export interface CheckRun {
  kind: 'exited' | 'timeout' | 'output' | 'stopped' | 'missing' | 'refused' | 'endless'
  /** -1 unless `kind` is `exited`. */
  exitCode: number
  stdout: string
  /** stdout and stderr together, or the reason why the tool didn't run. */
  output: string
}

export interface CheckOptions {
  folder: string
  timeoutMs: number
  maxOutput?: number
  env?: Record<string, string | undefined>
  signal?: AbortSignal
}

export type RunCheck = (command: Command, options: CheckOptions) => Promise<CheckRun>

const defaultMaxOutput = 8_388_608
/** A process that listens on a port and has printed nothing for this long is a server, which would never exit. */
const serverQuietMs = 12_000
/** Messages of placeholder programs, which systems install in place of a missing toolchain. */
const placeholderMessage =
  /^error: rustup could not|^pyenv: |^xcrun: error|^xcode-select: |Unable to locate a Java Runtime|JAVA_HOME is not (?:set|defined)|No \.NET SDKs were found|Python was not found/m

/**
 * Returns a function that runs the project's own tools in a copy of the project. They may change anything in the copy.
 * Commands that would need the user's consent, because they reach outside of it or send data, are refused.
 */
export function checkRunner(copy: ProjectCopy, run: typeof runCommand): RunCheck {
  return async (command, options) => {
    const result = await runOnce(command, options, copy, run)
    const { stdout, output } = result
    return { ...result, stdout: copy.toOriginal(stdout), output: copy.toOriginal(output) }
  }
}

async function runOnce(
  command: Command,
  { folder, maxOutput = defaultMaxOutput, env, ...options }: CheckOptions,
  copy: ProjectCopy,
  run: typeof runCommand,
): Promise<CheckRun> {
  const task = runningTask()
  const refused = new Set<string>()
  const mayConnect: MayConnect = async (host) => {
    if (task && (await mayReach(host, task, copy.toOriginal(copy.folder)))) return 'allowed'
    refused.add(host)
    return 'refused'
  }
  // Whatever a check deletes is only a copy.
  const findUnkept: CommandPlace['findUnkept'] = async (_folders, paths) => paths.map(() => [])
  const place = { folder, workspace: copy.folder, findUnkept, mayConnect }
  const reach = await reachOfUnasked(command, place)
  if (reach) return { kind: 'refused', exitCode: -1, stdout: '', output: reach }
  const watch = new ServerWatch('', serverQuietMs)
  const outcome = await run({
    ...options,
    command,
    maxOutput,
    env: { ...env, OPENAI_API_KEY: undefined }, // the user hasn't asked for this run, so it gets no API key
    place,
    askConsent: async ({ isUndoable = false }) => isUndoable,
    onOutput: (text) => watch.read(text),
    untilServing: (pid) => watch.untilServes(pid),
  })
    .catch((error: unknown) => ({ kind: 'failed' as const, reason: messageOf(error) }))
    .finally(() => watch.end())
  const without = { exitCode: -1, stdout: '' }
  switch (outcome.kind) {
    case 'exited': {
      const isMissing =
        typeof command !== 'string' && outcome.exitCode !== 0 && placeholderMessage.test(outcome.stderr)
      // Without the connection, its failure says nothing about the project.
      if (outcome.exitCode !== 0 && refused.size > 0)
        return { ...without, kind: 'refused', output: `会连接 ${[...refused].join('、')}` }
      if (isMissing) return { ...outputs(outcome), kind: 'missing', exitCode: -1 }
      return { ...outputs(outcome), kind: 'exited', exitCode: outcome.exitCode }
    }
    case 'stopped': {
      const kind = outcome.by === 'abort' ? 'stopped' : outcome.by
      return { ...outputs(outcome), kind, exitCode: -1 }
    }
    case 'serving':
      await killProcessTree(watch.group)
      return { ...without, kind: 'endless', output: outcome.stdout }
    case 'refused':
      return { ...without, kind: 'refused', output: outcome.error }
    case 'failed':
      return { ...without, kind: 'missing', output: outcome.reason }
    default: {
      const { exitCode, ...summary } = summaryOf(outcome)
      return { ...outputs(summary), kind: 'exited', exitCode }
    }
  }
}

function outputs({ stdout, stderr }: { stdout: string; stderr: string }) {
  return { stdout, output: `${stdout}\n${stderr}`.trim() }
}
