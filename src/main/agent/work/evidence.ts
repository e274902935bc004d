import type { GateResult, ToolExecutionRecord } from '../../../shared/agent/work'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'

/** The calls that succeeded and have changed, made or run something. */
export function actionsOf(records: readonly ToolExecutionRecord[]): ToolExecutionRecord[] {
  return records.filter(({ name, success, isLook }) => success && !isLook && !CLOSING_TOOLS.has(name))
}

/** The first check of a project whose failure speaks against calling the work done. */
export function failedGate(gates: Readonly<Record<string, GateResult | undefined>>) {
  return (['deps', 'build', 'test', 'lint'] as const).find((key) => gates[key]?.ok === false)
}
