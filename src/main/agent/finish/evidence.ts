import type { GateResult, ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS, SHELL_TOOL } from '../../tools/registry/toolNames'
import type { TaskToolRegistry } from '../toolset/registryView'

// What speaks for a task's work, whatever its model says.

type Records = readonly ToolExecutionRecord[]

/** The calls that succeeded and can have changed or run something. */
export function deedsOf(
  records: Records,
  tools: Pick<TaskToolRegistry, 'getSecurityLevel'>,
): ToolExecutionRecord[] {
  return records.filter(
    ({ name, success }) => success && !CLOSING_TOOLS.has(name) && tools.getSecurityLevel(name) !== 'low',
  )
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
  return ['deps', 'build', 'test'].some((gate) => gateResults[gate]?.ok === false)
}
