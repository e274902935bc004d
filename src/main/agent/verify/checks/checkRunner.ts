import { messageOf } from '../../../../shared/result'
import { killProcessTree } from '../../../base/processes/processTree'
import { summaryOf } from '../../../tools/commands/commandOutcome'
import { ServerWatch } from '../../../tools/commands/devServers/ServerWatch'
import type { runCommand } from '../../../tools/commands/runCommand'
import type { Command } from '../../../tools/commands/types'
import type { ProjectCopy } from '../project/ProjectCopy'

/** How one of a project's own tools went. Only one that came to its end has a verdict. */
export interface CheckRun {
  kind: 'exited' | 'timeout' | 'output' | 'stopped' | 'missing' | 'refused' | 'endless'
  /** -1 unless it came to its end. */
  exitCode: number
  stdout: string
  /** Both of its outputs, or why it has none. */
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

const usualOutput = 8_388_608
/** What serves and has been silent for so long is a server, and would never end. */
const serverQuietMs = 12_000
/** What answers in place of a program that was never set up. */
const standsIn =
  /^error: rustup could not|^pyenv: |^xcrun: error|^xcode-select: |Unable to locate a Java Runtime|JAVA_HOME is not (?:set|defined)|No \.NET SDKs were found|Python was not found/m

/**
 * Runs a project's own tools in a copy of it. There they may delete what they like; what reaches beyond the copy and
 * would need the user's consent doesn't run, since no check is worth a question.
 */
export function checkRunner(copy: ProjectCopy, run: typeof runCommand): RunCheck {
  const finished = new Map<string, CheckRun>()
  // Nothing changes while the checks run: what one has found out holds for the next.
  return async (command, options) => {
    const key = JSON.stringify([command, options.folder, options.env])
    const known = finished.get(key)
    if (known) return known
    const result = await runOnce(command, options, copy, run)
    const told = {
      ...result,
      stdout: copy.toOriginal(result.stdout),
      output: copy.toOriginal(result.output),
    }
    if (result.kind === 'exited') finished.set(key, told)
    return told
  }
}

async function runOnce(
  command: Command,
  { folder, maxOutput = usualOutput, env, ...options }: CheckOptions,
  copy: ProjectCopy,
  run: typeof runCommand,
): Promise<CheckRun> {
  const watch = new ServerWatch('', serverQuietMs)
  const outcome = await run({
    ...options,
    ...{ command, maxOutput },
    env: { ...env, OPENAI_API_KEY: undefined }, // nobody has asked for this run
    place: { folder, workspace: copy.folder, keeps: async () => true },
    askConsent: async ({ isUndoable = false }) => isUndoable,
    onOutput: (text) => watch.read(text),
    untilServing: (pid) => watch.untilServes(pid),
  })
    .catch((error: unknown) => ({ kind: 'failed' as const, reason: messageOf(error) }))
    .finally(() => watch.end())
  const without = { exitCode: -1, stdout: '' }
  switch (outcome.kind) {
    case 'exited': {
      const isMissing = typeof command !== 'string' && outcome.exitCode !== 0 && standsIn.test(outcome.stderr)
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
