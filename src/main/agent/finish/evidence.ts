import type { GateResult, ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS, SHELL_TOOL } from '../../tools/registry/toolNames'
import { isActionTask } from '../pipeline/routes'
import type { AgentState } from '../task/state/AgentState'
import { failedGate } from '../verify/gates/gateReport'

// What speaks for a task's work, whatever its model says.

type Records = readonly ToolExecutionRecord[]

/** The calls that succeeded and have changed, made or run something. */
export function deedsOf(records: Records): ToolExecutionRecord[] {
  return records.filter(({ name, success, isLook }) => success && !isLook && !CLOSING_TOOLS.has(name))
}

type Task = Pick<AgentState, 'category' | 'plan' | 'toolExecutions'>

/** The user was asked for what the goal takes and did not agree: nothing was done. An answer needs no deeds. */
export function wasDeclined({ toolExecutions: records, ...task }: Task): boolean {
  return isActionTask(task) && records.some(({ isDeclined }) => isDeclined) && deedsOf(records).length === 0
}

/** A file of the user was written, or a document made. */
export function hasFileLanding(records: Records): boolean {
  return records.some(
    ({ success, changedFiles, document }) => success && (changedFiles?.length || document !== undefined),
  )
}

const buildOrTest =
  /\b(?:(?:npm|pnpm|yarn|bun)\s+(?:run\s+)?(?:build|test|check|compile)|tsc|vite\s+build|pytest|vitest|jest|go\s+build|cargo\s+(?:build|test)|gradle|mvn)\b/

export function hasBuildOrTestPassed(records: Records): boolean {
  return records.some(
    ({ name, success, args }) =>
      success && name === SHELL_TOOL && typeof args.command === 'string' && buildOrTest.test(args.command),
  )
}

/** Checks whose failure means that the work isn't done. */
export function hasFailedGate(gateResults: Record<string, GateResult>): boolean {
  return failedGate(gateResults) !== undefined
}

const fault = /失败|报错|缺失|错误|FAIL|ERROR|undefined|not\s*found|is\s*not\s*defined/i

/** Whether a report of the checks says what is wrong, not only that something is. */
export function namesFault(report: string): boolean {
  return fault.test(report)
}
