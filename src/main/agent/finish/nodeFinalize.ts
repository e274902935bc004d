import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import { hasSucceeded, type TurnEnding } from '../../../shared/agent/ending'
import type { PlanStep, ToolExecutionRecord } from '../../../shared/agent/work'
import { currentTask } from '../../base/program/taskContext'
import { planAfterRequirements } from '../pipeline/nodeHooks'
import type { AgentNode } from '../task/nodes'
import { pageTaskId } from '../task/runningTasks'
import type { AgentState } from '../task/state/AgentState'
import { answerOfTurn } from '../task/state/dialog'
import { briefFailure } from '../verify/gates/gateReport'
import { judgeEnding } from '../work/judgeEnding'
import { missedChanges } from '../work/missedChanges'
import { autoCommitVerifiedChanges } from './autoCommitVerifiedChanges'
import { extractGeneratedFiles } from './files/extractGeneratedFiles'
import { findMisplacedFiles } from './findMisplacedFiles'
import { buildFinalResultText } from './text/buildFinalResultText'

/** Ends a task: determines its outcome, lists its files and reports both to the page. */
export const nodeFinalize: AgentNode = async (state, { stream }) => {
  stream.emitStatus('outputting', '✨ 整理结果...')
  const nameOf = (path: string) => relative(state.workspacePath, path)
  for (const { path, namesake } of await findMisplacedFiles(state))
    stream.emitOperation(`ℹ️ 新建的 ${nameOf(path)} 与 ${nameOf(namesake)} 同名，请确认它放对了位置`)
  const ending = endingOf(state)
  if (hasSucceeded(ending)) await autoCommitVerifiedChanges(state, stream)
  const { toolExecutions, tokenUsage } = state
  const files = await extractGeneratedFiles(callsOfTurn(state), pageTaskId(state.taskId))
  for (const path of missingFiles(toolExecutions))
    stream.emitOperation(`⚠️ 警告: 工具声称已创建文件但磁盘上不存在: ${path}`)
  const plan = finalPlan(state, ending)
  const result = buildFinalResultText(state, ending)
  currentTask()?.signal.throwIfAborted()

  const verdict = describeEnding(ending)
  if (verdict) stream.emitOperation(verdict)
  stream.emitStatus(hasSucceeded(ending) ? 'completed' : 'error')
  const answer = answerOfTurn(state)
  stream.emitComplete({ ending, result, answer, files, toolExecutions, tokenUsage })
  return { finalResult: result, generatedFiles: files, ending, plan }
}

/**
 * Returns the calls of the current turn. If the turn continues an earlier task, the results of the earlier calls were
 * already reported.
 */
function callsOfTurn({ isReply, toolExecutions, taskStartedAt }: AgentState): ToolExecutionRecord[] {
  return isReply ? toolExecutions.filter(({ timestamp }) => timestamp >= taskStartedAt) : toolExecutions
}

function endingOf(state: AgentState): TurnEnding {
  const { toolExecutions, requirements, stop, gateResults, workspacePath } = state
  const failure = briefFailure(gateResults)
  const missed = missedChanges(toolExecutions, workspacePath).map(({ fact }) => fact)
  return judgeEnding({
    records: toolExecutions,
    latest: callsOfTurn(state),
    requirements,
    stop,
    faults: failure ? [...missed, failure] : missed,
  })
}

function describeEnding(ending: TurnEnding): string {
  if (ending.kind === 'done') return '✅ 任务完成'
  if (ending.kind === 'waiting') return `等你回答：${ending.need}`
  return ending.kind === 'unfinished' ? `⚠️ 任务未完成：${ending.reasons.join('；')}` : ''
}

/**
 * Returns the plan with the final status of each step: that of its requirement, or that of the turn if the goal wasn't
 * split.
 */
function finalPlan({ plan, requirements }: AgentState, ending: TurnEnding): PlanStep[] {
  if (requirements.length > 0) return planAfterRequirements(plan, requirements)
  const status = hasSucceeded(ending) ? 'done' : 'pending'
  return plan.map((step) => ({ ...step, status }))
}

/** Returns files that the task has written but that no longer exist, although no later call has changed them. */
function missingFiles(records: ToolExecutionRecord[]): string[] {
  const lastCalls = new Map(
    records.flatMap((call) => (call.changedFiles ?? []).map((path) => [path, call] as const)),
  )
  return [...lastCalls].flatMap(([path, { name, success }]) =>
    success && name === 'file-write' && !existsSync(path) ? [path] : [],
  )
}
