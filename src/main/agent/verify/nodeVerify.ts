import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import type { AgentNode } from '../task/nodes'
import type { AgentState, StateUpdate } from '../task/state/AgentState'
import { runningTask } from '../task/runningTasks'
import type { StreamingManager } from '../task/stream/StreamingManager'
import { acceptRequirement, rejectRequirement, requirementLabel } from './acceptance/acceptRequirement'
import { runAcceptance } from './acceptance/runAcceptance'
import { sourcesChangedBy } from './project/changedSources'
import { checkRunner } from './checks/checkRunner'
import { resolveVerifyDir } from './project/resolveVerifyDir'
import { briefFailure } from './gates/gateReport'
import type { GateParts } from './gates/GateRun'
import { runGates } from './gates/runGates'
import { verifyRequirements } from './goal/verifyRequirements'
import { verifyRuntimeWiring } from './goal/verifyRuntimeWiring'

const codeCategories = new Set(['code-task', 'code-gen', 'tool-task'])

/** Judges the work by what can be seen of it: never by the model's word. */
export const nodeVerify: AgentNode = async (state, { stream, signal, runCommand }) => {
  const { category, toolExecutions, workspacePath } = state
  const hasSources = toolExecutions.some((record) => sourcesChangedBy(record).length > 0)
  const isCode = codeCategories.has(category) && hasSources
  const folder = isCode ? resolveVerifyDir(toolExecutions, workspacePath) : workspacePath
  const parts = { state, folder, stream, signal, run: checkRunner({ state, runCommand, signal }) }
  // Work that was given up has its verdict: nobody waits for another.
  const canBeGated = isCode && !state.stalled && folder !== '' && isFolder(folder)
  if (state.requirements[state.currentRequirementIndex] && state.requirementExecuted)
    return judgeRequirement(parts, canBeGated)
  // Goals are read by their words, which may mean something else: a model that was sent back once has the last word.
  // Whoever plans or tests for others need not make what it asks for.
  const answersForGoal = state.executeRetryCount === 0 && !state.mayEndInWords
  return (
    (hasSources && answersForGoal && (await judgeGoal(state, folder, stream))) ||
    (canBeGated
      ? runGates(parts)
      : { overallStatus: 'in-progress', verificationReport: '', targetPriority: '' })
  )
}

async function judgeRequirement(parts: GateParts, canBeGated: boolean): Promise<StateUpdate> {
  const { state, folder, stream, signal, run } = parts
  const { requirements, currentRequirementIndex: index, toolExecutions: records, workspacePath } = state
  stream.emitOperation(`🔍 验证器：验收 ${requirementLabel(state)}`)
  const texts = (requirements[index]?.steps ?? []).flatMap(({ verification }) =>
    verification?.trim() ? [verification] : [],
  )
  // A new project lies in a folder of its own, from which its commands are meant.
  const hasManifest = (at: string) => existsSync(join(at, 'package.json'))
  const isBelow = hasManifest(folder) && !hasManifest(workspacePath)
  const folders = [...new Set(isBelow ? [folder, workspacePath] : [workspacePath, folder])]
  const tell = (line: string) => stream.emitOperation(line)
  const { isGood, faults } = await runAcceptance({ texts, folders, state, run, signal, tell })
  const reason =
    isGood === false
      ? `验收标准未达成（客观检查）：${texts.join('；')}`
      : isGood === undefined && !records.some(({ success }) => success) && '验收无法客观判定且无成功执行证据'
  // The model must know what to do better; what was found before is out of date.
  const told = { verificationReport: reason ? [reason, ...faults].join('\n') : '', targetPriority: '' }
  if (reason) return { ...told, ...rejectRequirement(state, reason, stream) }
  const isLast = index === requirements.length - 1
  const gates = isLast && canBeGated ? await runGates(parts) : {}
  const failure = briefFailure(gates.gateResults ?? {})
  return failure
    ? { ...gates, ...rejectRequirement(state, gates.verificationReport ?? '', stream, failure) }
    : { ...told, ...gates, ...acceptRequirement(state, stream) }
}

/** What the goal itself demands of the product; nothing when it holds all that. */
async function judgeGoal(
  { goal, toolExecutions }: AgentState,
  folder: string,
  stream: StreamingManager,
): Promise<StateUpdate | undefined> {
  const madeByOthers = runningTask()?.parent?.filesSoFar.map(({ path }) => path)
  const content = await verifyRequirements(goal, toolExecutions, folder, madeByOthers)
  if (!content.ok) {
    stream.emitOperation('⛔ 验证器：结构化需求验收未达成（机器核对产物内容）')
    return blocked(content.output, '【需求未达成】按验收反馈修正产物，使真实内容满足用户要求的模型/特性/依赖')
  }
  const wiring = await verifyRuntimeWiring(goal, folder)
  if (wiring.note) stream.emitOperation(`🔍 验证器：${wiring.note}`)
  if (wiring.ok) return undefined
  stream.emitOperation('⛔ 验证器：运行时接线验收未达成（机器核对产物代码层接线）')
  return blocked(
    wiring.output,
    '【运行时未接通】按验收反馈在代码层接通运行时接线（preload 用 contextBridge.exposeInMainWorld 暴露 API、主进程 webPreferences.preload 指向它、渲染进程引用 window.electronAPI），重启应用确认',
  )
}

function blocked(verificationReport: string, targetPriority: string): StateUpdate {
  return { overallStatus: 'blocked', verificationReport, targetPriority, verifiedDone: false }
}
