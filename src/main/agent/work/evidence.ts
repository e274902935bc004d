import type { GateResult, PlanStep, ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS, SHELL_TOOL } from '../../tools/registry/toolNames'

// What speaks for a task's work, whatever its model says.

type Records = readonly ToolExecutionRecord[]

/** The calls that succeeded and have changed, made or run something. */
export function actionsOf(records: Records): ToolExecutionRecord[] {
  return records.filter(({ name, success, isLook }) => success && !isLook && !CLOSING_TOOLS.has(name))
}

interface Task {
  category: string
  plan: PlanStep[]
  toolExecutions: ToolExecutionRecord[]
}

/** Whether the task is only done once something was changed or run. */
export function isActionTask({ category, plan }: Pick<Task, 'category' | 'plan'>): boolean {
  return (
    ['code-task', 'tool-task', 'doc-gen'].includes(category) ||
    plan.some((step) => (step.targetFiles?.length ?? 0) > 0)
  )
}

/** The user was asked for what the goal takes and did not agree: nothing was done. An answer needs no deeds. */
export function wasDeclined({ toolExecutions: records, ...task }: Task): boolean {
  return isActionTask(task) && records.some(({ isDeclined }) => isDeclined) && actionsOf(records).length === 0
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

type Gates = Readonly<Record<string, GateResult | undefined>>

/** The first check whose failure means that the work isn't done. */
export function failedGate(gates: Gates) {
  return (['deps', 'build', 'test', 'lint'] as const).find((key) => gates[key]?.ok === false)
}

export function hasFailedGate(gates: Gates): boolean {
  return failedGate(gates) !== undefined
}

const fault = /失败|报错|缺失|错误|FAIL|ERROR|undefined|not\s*found|is\s*not\s*defined/i

/** Whether a report of the checks says what is wrong, not only that something is. */
export function namesFault(report: string): boolean {
  return fault.test(report)
}
