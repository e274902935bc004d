import { dirname } from 'node:path'
import type { TurnEnding } from '../../../../shared/agent/ending'
import type { GateResult } from '../../../../shared/agent/work'
import type { AgentState } from '../../task/state/AgentState'
import { answerOfTurn } from '../../task/state/dialog'
import { errorExcerpt } from '../../verify/checks/errorExcerpt'
import { generatedFilesOf } from '../../work/generatedFilesOf'

/** Builds the final text of a task: the model's answer, followed by open problems and notes for the user. */
export function buildFinalResultText(state: AgentState, ending: TurnEnding): string {
  const body = answerOfTurn(state)
  const parts = [
    body,
    describeOpenWork(ending, state.gateResults, body),
    checkNotes(state.gateResults),
    describeScratchFiles(state),
  ]
  return parts.filter(Boolean).join('\n\n') || '任务执行完成'
}

function describeOpenWork(ending: TurnEnding, gates: Record<string, GateResult>, body: string): string {
  if (ending.kind === 'waiting') return body.includes(ending.need) ? '' : ending.need
  if (ending.kind !== 'unfinished') return ''
  const broken = Object.values(gates).find(({ ok, isMinor, calls }) => !ok && !isMinor && calls !== undefined)
  const quote = broken && errorExcerpt(broken.detail, 800).replaceAll('```', "'''")
  const reasons = `⚠️ 任务未完成：${ending.reasons.join('；')}`
  return quote ? `${reasons}\n\n\`\`\`\n${quote}\n\`\`\`` : reasons
}

/** Lists notes of checks that don't block the task, such as tests that already failed before it. */
function checkNotes(gates: Record<string, GateResult>): string {
  const notes = new Set(Object.values(gates).flatMap(({ note }) => note ?? []))
  return [...notes].map((note) => `⚠️ ${note}`).join('\n\n')
}

const scratchFileName = /^_[a-z0-9_-]{0,12}\.(?:txt|log|tmp)$/i
const maxScratchFiles = 5

/** Names the scratch files that the task has created in the root of its workspace and not deleted. */
function describeScratchFiles({ workspacePath, toolExecutions }: AgentState): string {
  const names = generatedFilesOf(toolExecutions)
    .filter(({ path, changeType }) => changeType === 'added' && dirname(path) === workspacePath)
    .flatMap(({ name }) => (scratchFileName.test(name) ? name : []))
  if (names.length === 0) return ''
  const shown = names.slice(0, maxScratchFiles).join('、')
  return `🧹 提示：工作区根目录还留有本次任务产生的临时文件：${shown}。它们不属于交付内容，可自行删除（或让我删掉）。`
}
