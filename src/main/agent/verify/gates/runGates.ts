import { askForTrust } from '../../task/questions/askForTrust'
import type { AgentState, StateUpdate } from '../../task/state/AgentState'
import { mayRunChecks } from '../../task/state/mayRunChecks'
import { sourcesChangedBy } from '../project/changedSources'
import { hasOnlyKnownFailures } from '../project/knownFailures'
import { checkProjects, projectsOf } from './checkProjects'
import { gateReport } from './gateReport'
import { type GateParts, hasChecks, type ProjectParts } from './GateRun'

/** Runs the checks of the projects that the task has changed, and reports the results. */
export async function runGates(parts: GateParts): Promise<StateUpdate> {
  const { stream } = parts
  const projects = projectsOf(parts)
  const isProject = projects.some(hasChecks)
  if (isProject) await askAboutChecks(projects.filter(hasChecks), parts)
  const isAllowed =
    isProject &&
    (await Promise.all(projects.map(({ folder, state }) => mayRunChecks(folder, state)))).includes(true)
  if (isAllowed) stream.emitOperation('🔍 验证器：在项目的副本里运行它自己的构建、测试和代码检查…')
  const gateResults = isProject ? await checkProjects(projects) : {}
  const verificationReport = gateReport(gateResults)
  const verifiedDone = verificationReport === ''
  if (isAllowed && verifiedDone) stream.emitOperation('✅ 验证器：检查通过')
  const isReportKnown = !tellsNews(verificationReport, parts.state)
  return { gateResults, verificationReport, verifiedDone, isReportKnown }
}

/** Asks once about each project whose checks may only run if the user trusts it. */
async function askAboutChecks(projects: ProjectParts[], { state, decisionMgr }: GateParts): Promise<void> {
  for (const { folder } of projects) {
    if (!(await mayRunChecks(folder, state)))
      await askForTrust({ folder, purpose: '运行它自带的构建、测试和代码检查，来验证改动' }, decisionMgr)
  }
}

/**
 * Whether a report of failed checks should be sent to a model that already had one: it has changed a source since, or
 * something else fails now.
 */
function tellsNews(
  report: string,
  { verificationReport, toolExecutions, callsAtLastReport }: AgentState,
): boolean {
  const later = toolExecutions.slice(callsAtLastReport)
  const isRepaired = later.some((record) => sourcesChangedBy(record).length > 0)
  return isRepaired || !hasOnlyKnownFailures(report, verificationReport)
}
