import { currentTask } from '../../base/program/taskContext'
import { onlyAsks } from '../classify/onlyAsks'
import { detectUnwrittenClaims } from '../loop/review/detectUnwrittenClaims'
import type { AgentNode, NodeContext } from '../pipeline/nodes'
import type { AgentState } from '../task/state/AgentState'
import { extractFinalContent } from '../task/state/dialog'
import type { StreamingManager } from '../task/stream/StreamingManager'
import { autoCommitVerifiedChanges } from './autoCommitVerifiedChanges'
import { deedsOf } from './evidence'
import { extractGeneratedFiles } from './files/extractGeneratedFiles'
import { cleanupMisplacedFiles, type MisplacedFileReport } from './misplaced/cleanupMisplacedFiles'
import { isComplete, itemsOf } from './progress'
import { buildFinalResultText } from './text/buildFinalResultText'

/** Ends a task: tidies up, lists what it made, and says how it went. */
export const nodeFinalize: AgentNode = async (state, { stream, toolRegistry }) => {
  stream.emitStatus('outputting', '✨ 整理结果...')
  const misplaced = await cleanupMisplacedFiles(state)
  tellMisplaced(stream, misplaced)
  await autoCommitVerifiedChanges(state, stream, misplaced.moved)
  const files = await extractGeneratedFiles(state.toolExecutions, state.taskId)
  const text = await buildFinalResultText(state, files)
  currentTask()?.signal.throwIfAborted()

  const untrue = untrueClaim(state, toolRegistry)
  const result = untrue ? `${text}\n\n${untrue}` : text
  const status = isComplete(state) && !untrue ? 'completed' : 'failed'
  stream.emitOperation(untrue ?? verdictOn(state))
  stream.emitStatus(status)
  stream.emitComplete(result, files, state.toolExecutions, state.tokenUsage)
  return { finalResult: result, generatedFiles: files, status }
}

/** No task is done whose model goes on claiming files that nothing has written. */
function untrueClaim(state: AgentState, tools: NodeContext['toolRegistry']): string | undefined {
  const { goal, toolExecutions, workspacePath } = state
  if (onlyAsks(goal)) return undefined
  const deeds = deedsOf(toolExecutions, tools)
  const names = detectUnwrittenClaims(extractFinalContent(state), { deeds, workspacePath }).filter(isFileName)
  if (names.length === 0) return undefined
  return `🛑 落盘账本硬闸门拦截：总结声称修改 ${names.join('、')}，但工具记录中无对应成功写入，任务未完成`
}

const isFileName = (claim: string) => /\.\w+$/.test(claim)

function verdictOn(state: Parameters<typeof itemsOf>[0]): string {
  const items = itemsOf(state)
  const done = items.filter(({ status }) => status === 'done').length
  if (done === items.length) return '✅ 任务完成'
  return done > 0
    ? `⚠️ 任务未完全完成：共 ${items.length} 项，已完成 ${done} 项，剩余 ${items.length - done} 项未完成`
    : `❌ 任务未完成：共 ${items.length} 项均未完成`
}

function tellMisplaced(stream: StreamingManager, { removed, moved, suspected }: MisplacedFileReport): void {
  for (const path of removed) stream.emitOperation(`🧹 已清理写错位置的冗余文件: ${path}`)
  for (const { from, to, backup } of moved)
    stream.emitOperation(
      `📦 已自动迁移写错位置的文件: ${from} → ${to}${backup ? `（原目标已备份为 ${backup}）` : ''}`,
    )
  for (const { written, sourceFile } of suspected)
    stream.emitOperation(
      `⚠️ 疑似写错位置且无法自动迁移: ${written} 与源码目录下的 ${sourceFile} 同名（源码目录下存在多个同名候选或自动迁移失败）。请确认本次任务应修改的是 ${sourceFile}（项目实际加载的文件），而不是 ${written}。`,
    )
}
