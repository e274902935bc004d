import { isFolder } from '../../base/files/fileEntry'
import type { AgentNode } from '../task/nodes'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { maxRequirementRetries, type StateUpdate } from '../task/state/AgentState'
import { declarationOf } from '../outcome/declaration'
import { acceptRequirement, rejectRequirement, requirementLabel } from './acceptRequirement'
import type { GateParts, Gates } from './gates/GateRun'
import { briefFailure, hasPassed } from './gates/gateReport'
import { runGates } from './gates/runGates'
import { missingPlannedFiles } from './problems/missingPlannedFiles'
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
    const { stream, signal, runCommand, decisionMgr } = context
    const { toolExecutions: records, workspacePath, requirements, currentRequirementIndex: index } = state
    const hasSources = records.some((record) => sourcesChangedBy(record).length > 0)
    const folder = hasSources ? resolveVerifyDir(records, workspacePath) : workspacePath
    // Work that the model has declared incomplete needs no checks.
    const isOpen = state.stop !== '' || declarationOf(records)?.kind === 'incomplete'
    const canBeGated = hasSources && !isOpen && !state.hasSuccessor && folder !== '' && isFolder(folder)
    const parts = { state, folder, stream, signal, runCommand, decisionMgr, servers }
    if (!requirements[index] || !state.requirementExecuted) return canBeGated ? runGates(parts) : unchecked

    stream.emitOperation(`🔍 验证器：验收 ${requirementLabel(state)}`)
    // The checks run after the last requirement, because the project may be broken before.
    const isLast = index === requirements.length - 1
    let gates = isLast && canBeGated ? await runGates(parts) : unchecked
    const { verificationReport: report, gateResults = {} } = gates
    if (report) return { ...gates, ...rejectRequirement(state, report, stream, briefFailure(gateResults)) }
    const canRepair = state.requirementRetryCount + 1 < maxRequirementRetries
    const isWhole = requirements.every(({ status }, at) => at === index || status === 'done')
    if (isLast && isWhole && canBeGated && canRepair && !state.isReviewed && !hasRun(records, gateResults)) {
      const { report: findings, tokenUsage } = await reviewChanges(state, context)
      const reviewed = { ...gates, tokenUsage, isReviewed: true }
      if (findings)
        return {
          ...reviewed,
          verificationReport: findings,
          ...rejectRequirement(state, findings, stream, ''),
        }
      gates = reviewed
    }
    const missing = await missingPlannedFiles([requirements[index]], records, workspacePath)
    return { ...gates, ...acceptRequirement(state, stream, missing) }
  }

/** Whether something has run on the changed code: a check of the project, or a command of the agent. */
function hasRun(records: readonly ToolExecutionRecord[], gates: Gates): boolean {
  const lastChange = records.findLastIndex((record) => sourcesChangedBy(record).length > 0)
  return (
    hasPassed(gates) ||
    records.slice(lastChange + 1).some(({ ran, success, isLook }) => ran && success && !isLook)
  )
}
