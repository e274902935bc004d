import { isSubPath } from '../../../base/files/paths'
import { summaryOf } from '../../../tools/commands/commandOutcome'
import type { runCommand } from '../../../tools/commands/runCommand'
import type { Command } from '../../../tools/commands/types'
import { messageOf } from '../../../../shared/result'
import type { AgentState } from '../../task/state/AgentState'

/** How one of a project's own tools went. Only one that came to its end has a verdict. */
export interface CheckRun {
  kind: 'exited' | 'timeout' | 'output' | 'stopped' | 'missing' | 'refused'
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

interface Parts {
  state: Pick<AgentState, 'goal' | 'workspacePath' | 'allowedPaths' | 'toolExecutions'>
  runCommand: typeof runCommand
  signal: AbortSignal
}

const usualOutput = 8_388_608
/** What answers in place of a program that was never set up. */
const standsIn =
  /^error: rustup could not|^pyenv: |^xcrun: error|^xcode-select: |Unable to locate a Java Runtime|JAVA_HOME is not (?:set|defined)|No \.NET SDKs were found|Python was not found/m

/** Runs the tools that judge a task's work. What would need the user's consent doesn't run: no check is worth it. */
export function checkRunner({ state, runCommand, signal: taskSignal }: Parts): RunCheck {
  const { goal, workspacePath, allowedPaths, toolExecutions: earlierCalls } = state
  const finished = new Map<string, CheckRun>()
  const runOnce: RunCheck = async (
    command,
    { folder, signal = taskSignal, maxOutput = usualOutput, ...options },
  ) => {
    const isInside = workspacePath !== '' && isSubPath(workspacePath, folder)
    const workspace = isInside ? workspacePath : folder
    const place = { folder, workspace, allowedPaths, goal, earlierCalls }
    const askConsent = async () => false
    const run = { command, place, askConsent, ...options, signal, maxOutput }
    const outcome = await runCommand(run).catch((error: unknown) => ({
      kind: 'failed' as const,
      reason: messageOf(error),
    }))
    switch (outcome.kind) {
      case 'exited': {
        const isMissing =
          typeof command !== 'string' && outcome.exitCode !== 0 && standsIn.test(outcome.stderr)
        if (isMissing) return { ...outputs(outcome), kind: 'missing', exitCode: -1 }
        return { ...outputs(outcome), kind: 'exited', exitCode: outcome.exitCode }
      }
      case 'stopped': {
        const kind = outcome.by === 'abort' ? 'stopped' : outcome.by
        return { ...outputs(outcome), kind, exitCode: -1 }
      }
      case 'refused':
        return { kind: 'refused', exitCode: -1, stdout: '', output: outcome.error }
      case 'failed':
        return { kind: 'missing', exitCode: -1, stdout: '', output: outcome.reason }
      default: {
        const { exitCode, ...summary } = summaryOf(outcome)
        return { ...outputs(summary), kind: 'exited', exitCode }
      }
    }
  }
  // Nothing changes while the checks run: what one has found out holds for the next.
  return async (command, options) => {
    const { folder, env } = options
    const key = JSON.stringify([command, folder, env])
    const result = finished.get(key) ?? (await runOnce(command, options))
    if (result.kind === 'exited') finished.set(key, result)
    return result
  }
}

function outputs({ stdout, stderr }: { stdout: string; stderr: string }) {
  return { stdout, output: `${stdout}\n${stderr}`.trim() }
}
