import { isFolder } from '../../base/files/fileEntry'
import type { AgentNode } from '../task/nodes'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { hasSuccessor, type StateUpdate } from '../task/state/AgentState'
import { declarationOf } from '../outcome/declaration'
import type { GateParts, Gates } from './gates/GateRun'
import { hasPassed } from './gates/gateReport'
import { runGates } from './gates/runGates'
import { sourcesChangedBy } from './project/changedSources'
import { reviewChanges } from './review/reviewChanges'
import { resolveVerifyDir } from './project/resolveVerifyDir'

/** The result if no checks were run. */
const unchecked: StateUpdate = { verificationReport: '', verifiedDone: false }

/**
 * Checks the task's changes with the project's own tools. `servers` are the development servers that tasks have
 * started.
 */
export const nodeVerify =
  (servers?: GateParts['servers']): AgentNode =>
  async (state, context) => {
    const { toolExecutions: records, workspacePath, requirements } = state
    const hasSources = records.some((record) => sourcesChangedBy(record).length > 0)
    const folder = hasSources ? resolveVerifyDir(records, workspacePath) : workspacePath
    // Work that the model has declared incomplete needs no checks.
    const isOpen = state.stop !== '' || declarationOf(records)?.kind === 'incomplete'
    if (!hasSources || isOpen || hasSuccessor(state) || folder === '' || !isFolder(folder)) return unchecked
    const gates = await runGates({ ...context, state, folder, servers })
    const isWhole = requirements.length > 0 && requirements.every(({ status }) => status === 'done')
    const isJudged = gates.verificationReport !== '' || hasRun(records, gates.gateResults)
    if (!isWhole || isJudged || state.isReviewed) return gates
    const { report, tokenUsage } = await reviewChanges(state, context)
    return { ...gates, tokenUsage, isReviewed: true, ...(report && { verificationReport: report }) }
  }

/** Whether something has run on the changed code: a check of the project, or a command of the agent. */
function hasRun(records: readonly ToolExecutionRecord[], gates: Gates = {}): boolean {
  const lastChange = records.findLastIndex((record) => sourcesChangedBy(record).length > 0)
  return (
    hasPassed(gates) ||
    records.slice(lastChange + 1).some(({ ran, success, isLook }) => ran && success && !isLook)
  )
}
