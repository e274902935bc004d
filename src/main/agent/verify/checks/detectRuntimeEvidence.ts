/*
 * Sorts the successful shell commands of a task by whether they executed something or merely
 * inspected files. Execution takes precedence: `cat a.js && node a.js` counts as a run and not as
 * a look.
 */
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { SHELL_TOOL } from '../../../tools/registry/toolNames'

export interface RuntimeEvidence {
  hasRuntime: boolean
  /**
   * False if there were no successful commands. It can be true while `staticCount` is 0, as after
   * a lone `git status`, which matches neither pattern.
   */
  staticOnly: boolean
  /** The first three. */
  runtimeCommands: string[]
  staticCount: number
}

const runsCode =
  /\b(?:node\s+(?:-e|--eval)\b|node\s+\S+\.[cm]?js|npm\s+(?:run|test|start|exec)\b|(?:yarn|pnpm)\s+(?:run|test|start)\b|npx\s+\S|python3?\s|pytest|vitest|jest|curl\s|wget\s|ts-node|deno\s+run)/
const looks =
  /\b(?:node\s+--check|grep|rg\b|sed\s+-n|(?:cat|head|tail)\s|ls\b|test\s+-[fedz]\b|wc\s+-l|(?:echo|which|find|file)\s)/

/** Tells commands that ran the work from those that only looked at its text. */
export function detectRuntimeEvidence(records: readonly ToolExecutionRecord[]): RuntimeEvidence {
  const commands = records.flatMap(({ name, success, args: { command } }) =>
    name === SHELL_TOOL && success && typeof command === 'string' ? [command] : [],
  )
  const running = commands.filter((command) => runsCode.test(command))
  return {
    hasRuntime: running.length > 0,
    staticOnly: commands.length > 0 && running.length === 0,
    runtimeCommands: running.slice(0, 3),
    staticCount: commands.filter((command) => !runsCode.test(command) && looks.test(command)).length,
  }
}
