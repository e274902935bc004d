import type { StateUpdate } from '../../task/state/AgentState'
import { detectRuntimeEvidence } from '../checks/detectRuntimeEvidence'
import { verifyChangeScope } from '../checks/verifyChangeScope'
import { checkProjects, projectsOf } from './checkProjects'
import { evidenceNote, gateReport, gateSnapshot, judgeGates, noProgressReport } from './gateReport'
import { type GateParts, hasChecks } from './GateRun'

/** So often in a row the gates may answer the same. */
const NO_PROGRESS_THRESHOLD = 5

/** Judges a project with its own tools, and what the task has changed in it. */
export async function runGates(parts: GateParts): Promise<StateUpdate> {
  const { state, folder, stream } = parts
  const { toolExecutions: records, plan, goal } = state
  const projects = projectsOf(parts)
  const isProject = projects.some(hasChecks)
  if (isProject) stream.emitOperation('🔍 验证器：运行质量门禁（依赖→构建→测试→安全→覆盖率）…')
  const gates = await checkProjects(projects)
  const planned = plan.flatMap(({ targetFiles = [] }) => targetFiles)
  const { ok, output, note } = verifyChangeScope({ records, folder, planned, goal })
  if (output) gates.scope = { ok, detail: output, ...(note && { note }) }
  const isDeployed = records.some(({ name, success }) => name === 'deploy' && success)
  const verdict = judgeGates(gates, isDeployed)
  const { overallStatus, targetPriority } = verdict
  const statusText = gateReport(gates, overallStatus, targetPriority)
  if (!ok) {
    stream.emitOperation('⛔ 验证器：检测到疑似临时/调试残留文件，打回要求删除')
    return {
      overallStatus: 'blocked',
      gateResults: gates,
      verificationReport: [`[改动范围审查]\n${output}`, overallStatus === 'blocked' && statusText]
        .filter(Boolean)
        .join('\n\n'),
      targetPriority: '【改动范围】删除与任务无关的临时/调试残留文件，保留最小改动',
      verifiedDone: false,
    }
  }
  const evidence = evidenceNote(detectRuntimeEvidence(records))
  const report = [statusText, evidence].filter(Boolean).join('\n\n')
  const lastGateSnapshot = gateSnapshot(gates)
  const isSame = state.lastGateSnapshot === lastGateSnapshot
  const noProgressCount = isSame ? state.noProgressCount + 1 : 0
  const update = { ...verdict, gateResults: gates, noProgressCount, lastGateSnapshot }
  if (noProgressCount >= NO_PROGRESS_THRESHOLD && !state.noProgressReported) {
    stream.emitOperation('⚠️ 验证器：检测到连续无进展')
    const stuck = noProgressReport(gates, NO_PROGRESS_THRESHOLD, targetPriority)
    return {
      ...update,
      verificationReport: `${report}\n\n${stuck}`,
      noProgressReported: true,
      verifiedDone: false,
    }
  }
  const verifiedDone = overallStatus !== 'blocked'
  if (verifiedDone && isProject) stream.emitOperation(`✅ 验证器：全部门禁通过，状态=${overallStatus}`)
  return { ...update, verificationReport: report, verifiedDone }
}
