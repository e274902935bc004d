/*
 * Turns the final state of a task into an ending and reports it. The calls of the turn are
 * summarized into changed files, and these facts, together with open problems and check results,
 * are judged as one ending. That ending then drives the rest: whether changes are committed, the
 * status of the plan's steps, the final text and the status shown on the page. Warnings about
 * files go out on the way, while the completion event comes last, just before the state update is
 * returned.
 */
import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import { hasSucceeded, type TurnEnding } from '../../../shared/agent/ending'
import type { PlanStep, ToolExecutionRecord } from '../../../shared/agent/work'
import { currentTask } from '../../base/program/taskContext'
import type { AgentNode } from '../task/nodes'
import { type AgentState, hasSuccessor } from '../task/state/AgentState'
import { callsOfTurn, judgedCalls } from '../task/state/callsOfTurn'
import { answerOfTurn } from '../task/state/dialog'
import { briefFailure, hasPassed } from '../verify/gates/gateReport'
import { openProblems, type Problem } from '../verify/problems/openProblems'
import { judgeEnding } from '../outcome/judgeEnding'
import { autoCommitVerifiedChanges } from './autoCommitVerifiedChanges'
import { summarizeChanges } from './files/summarizeChanges'
import { findMisplacedFiles } from './findMisplacedFiles'
import { planAfterRequirements } from './planAfterRequirements'
import { buildFinalResultText } from './text/buildFinalResultText'

/** Ends a task: determines its outcome, lists its files and reports both to the page. */
export const nodeFinalize: AgentNode = async (state, { stream }) => {
  stream.emitStatus('outputting', '✨ 整理结果...')
  const nameOf = (path: string) => relative(state.workspacePath, path)
  for (const { path, namesake } of await findMisplacedFiles(state))
    stream.emitOperation(`ℹ️ 新建的 ${nameOf(path)} 与 ${nameOf(namesake)} 同名，请确认它放对了位置`)
  const latest = callsOfTurn(state)
  const { files, hasChanged, hasChangedNothing } = await summarizeChanges(latest)
  const ending = await endingOf(state, latest, hasChanged)
  // If another role takes over, the work isn't final yet, so the commit is left out even when this
  // part is done.
  if (ending.kind === 'done' && !hasSuccessor(state)) await autoCommitVerifiedChanges(state, stream)
  const { toolExecutions, tokenUsage } = state
  for (const path of missingFiles(toolExecutions))
    stream.emitOperation(`⚠️ 警告: 工具声称已创建文件但磁盘上不存在: ${path}`)
  const plan = finalPlan(state, ending)
  const result = buildFinalResultText(state, ending)
  // Much was awaited up to here. A task cancelled meanwhile must not be reported as completed, so
  // this check stands before the verdict is sent.
  currentTask()?.signal.throwIfAborted()

  const verdict = describeEnding(ending, hasSuccessor(state))
  if (verdict) stream.emitOperation(verdict)
  stream.emitStatus(hasSucceeded(ending) ? 'completed' : 'error')
  const answer = answerOfTurn(state)
  stream.emitComplete({ ending, result, answer, files, toolExecutions, tokenUsage, hasChangedNothing })
  return { finalResult: result, generatedFiles: files, ending, plan }
}

async function endingOf(
  state: AgentState,
  latest: ToolExecutionRecord[],
  hasChanged: boolean,
): Promise<TurnEnding> {
  const { requirements, stop, gateResults, workspacePath, isFailureAccepted } = state
  const records = judgedCalls(state)
  const failure = briefFailure(gateResults)
  const failures = failure ? [failure] : []
  // Requirements still open or failed are left out here; the full list goes to judgeEnding
  // separately.
  const finished = requirements.filter(({ status }) => status === 'done')
  const problems = await openProblems({ records, workspacePath, requirements: finished })
  const factsOf = (kind: Problem['kind']) =>
    problems.flatMap((each) => (each.kind === kind ? [each.fact] : []))
  // A failed check counts as a fault until the user accepts it, and as a doubt from then on. If
  // the tests fail and the user chose to skip them, faults lacks that entry and doubts contains
  // it.
  return judgeEnding({
    ...{ records, latest, requirements, stop, hasChanged },
    faults: [...factsOf('failure'), ...(isFailureAccepted ? [] : failures)],
    doubts: [...factsOf('doubt'), ...(isFailureAccepted ? failures : [])],
    hasPassedChecks: hasPassed(gateResults),
  })
}

function describeEnding(ending: TurnEnding, isHandedOn: boolean): string {
  if (ending.kind === 'done') return '✅ 任务完成'
  if (ending.kind === 'waiting') return `等你回答：${ending.need}`
  // The empty text keeps the caller from sending a verdict, since the answer speaks for itself.
  if (ending.kind === 'answered') return ''
  return `${isHandedOn ? '留给后面的角色' : '⚠️ 任务未完成'}：${ending.reasons.join('；')}`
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
  // A later entry for the same path replaces the earlier one, so the map keeps the last call per
  // file. If a file is written and then deleted by a tool, the deletion is found here and no
  // warning follows.
  const lastCalls = new Map(
    records.flatMap((call) => (call.changedFiles ?? []).map((path) => [path, call] as const)),
  )
  return [...lastCalls].flatMap(([path, { name, success }]) =>
    success && name === 'file-write' && !existsSync(path) ? [path] : [],
  )
}
