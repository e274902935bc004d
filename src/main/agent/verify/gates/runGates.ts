import { mayRunProgramsOf } from '../../../workspace/trust/trust'
import type { StateUpdate } from '../../task/state/AgentState'
import { checkProjects, projectsOf } from './checkProjects'
import { gateReport } from './gateReport'
import { type GateParts, hasChecks, type ProjectParts } from './GateRun'

/** Runs the checks of the projects that the task has changed, and reports the results. */
export async function runGates(parts: GateParts): Promise<StateUpdate> {
  const { stream } = parts
  const projects = projectsOf(parts)
  const isProject = projects.some(hasChecks)
  const isAllowed = isProject && (await Promise.all(projects.map(isTrusted))).includes(true)
  if (isAllowed) stream.emitOperation('🔍 验证器：在项目的副本里运行它自己的构建、测试和代码检查…')
  const gateResults = isProject ? await checkProjects(projects) : {}
  const verificationReport = gateReport(gateResults)
  const verifiedDone = verificationReport === ''
  if (isAllowed && verifiedDone) stream.emitOperation('✅ 验证器：检查通过')
  return { gateResults, verificationReport, verifiedDone }
}

const isTrusted = ({ folder }: ProjectParts) => mayRunProgramsOf(folder)
