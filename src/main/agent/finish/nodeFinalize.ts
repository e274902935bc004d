import { existsSync } from 'node:fs'
import type { TurnEnding } from '../../../shared/agent/ending'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { currentTask } from '../../base/program/taskContext'
import { onlyAsks } from '../../../shared/goals/onlyAsks'
import { detectUnwrittenClaims } from '../loop/review/detectUnwrittenClaims'
import type { AgentNode } from '../task/nodes'
import { pageTaskId } from '../task/runningTasks'
import type { AgentState } from '../task/state/AgentState'
import { extractFinalContent } from '../task/state/dialog'
import { autoCommitVerifiedChanges } from './autoCommitVerifiedChanges'
import { judgeEnding } from '../work/judgeEnding'
import { actionsOf, wasDeclined } from '../work/evidence'
import { extractGeneratedFiles } from './files/extractGeneratedFiles'
import { findMisplacedFiles } from './findMisplacedFiles'
import { isComplete, itemsOf } from '../work/progress'
import { buildFinalResultText, notAllowed } from './text/buildFinalResultText'
import { buildTaskSummary } from './text/buildTaskSummary'

/** Ends a task: tidies up, lists what it made, and says how it went. */
export const nodeFinalize: AgentNode = async (state, { stream }) => {
  stream.emitStatus('outputting', '✨ 整理结果...')
  for (const { path, namesake } of await findMisplacedFiles(state))
    stream.emitOperation(`ℹ️ 新建的 ${path} 与源码里的 ${namesake} 同名，请确认它放对了位置`)
  await autoCommitVerifiedChanges(state, stream)
  const files = await extractGeneratedFiles(state.toolExecutions, pageTaskId(state.taskId))
  for (const path of vanishedFiles(state.toolExecutions))
    stream.emitOperation(`⚠️ 警告: 工具声称已创建文件但磁盘上不存在: ${path}`)
  const text = await buildFinalResultText(state, files)
  currentTask()?.signal.throwIfAborted()

  const untrue = untrueClaim(state)
  const result = untrue ? `${text}\n\n${untrue}` : text
  const status = isComplete(state) && !untrue ? 'completed' : 'failed'
  stream.emitOperation(untrue ?? verdictOn(state))
  stream.emitStatus(status)
  if (status === 'completed')
    for (const line of buildTaskSummary(state, files).split('\n').filter(Boolean)) stream.emitOperation(line)
  const ending = endingOf(state, status === 'completed')
  const { toolExecutions, tokenUsage } = state
  stream.emitComplete({ ending, result, files, toolExecutions, tokenUsage })
  return { finalResult: result, generatedFiles: files, status, ending }
}

function endingOf(state: AgentState, isCompleted: boolean): TurnEnding {
  const { toolExecutions: records } = state
  const ending = judgeEnding({ records, requirements: [], faults: isCompleted ? [] : [verdictOn(state)] })
  return isCompleted && actionsOf(records).length > 0 ? { kind: 'done' } : ending
}

/** No task is done whose model goes on claiming files that nothing has written. */
function untrueClaim(state: AgentState): string | undefined {
  const { goal, toolExecutions, workspacePath } = state
  if (onlyAsks(goal)) return undefined
  const deeds = actionsOf(toolExecutions)
  const names = detectUnwrittenClaims(extractFinalContent(state), { deeds, workspacePath }).filter(isFileName)
  if (names.length === 0) return undefined
  return `🛑 落盘账本硬闸门拦截：总结声称修改 ${names.join('、')}，但工具记录中无对应成功写入，任务未完成`
}

const isFileName = (claim: string) => /\.\w+$/.test(claim)

function verdictOn(state: AgentState): string {
  const items = itemsOf(state)
  const done = items.filter(({ status }) => status === 'done').length
  if (done === items.length) return '✅ 任务完成'
  if (wasDeclined(state)) return notAllowed
  return done > 0
    ? `⚠️ 任务未完全完成：共 ${items.length} 项，已完成 ${done} 项，剩余 ${items.length - done} 项未完成`
    : `❌ 任务未完成：共 ${items.length} 项均未完成`
}

/** Files that nothing in the task has taken away since they were written. */
function vanishedFiles(records: ToolExecutionRecord[]): string[] {
  const lastCalls = new Map(
    records.flatMap((call) => (call.changedFiles ?? []).map((path) => [path, call] as const)),
  )
  return [...lastCalls].flatMap(([path, { name, success }]) =>
    success && name === 'file-write' && !existsSync(path) ? [path] : [],
  )
}
