import type { TurnEnding } from '../../../../shared/agent/ending'
import type { GateResult } from '../../../../shared/agent/work'
import type { AgentState } from '../../task/state/AgentState'
import { answerOfTurn } from '../../task/state/dialog'
import { errorExcerpt } from '../../verify/checks/errorExcerpt'

/** Builds the final text of a task: the model's answer, followed by open problems and notes for the user. */
export function buildFinalResultText(state: AgentState, ending: TurnEnding): string {
  const body = answerOfTurn(state)
  const parts = [body, describeOpenWork(ending, state.gateResults, body), checkNotes(state.gateResults)]
  return parts.filter(Boolean).join('\n\n') || '任务执行完成'
}

function describeOpenWork(ending: TurnEnding, gates: Record<string, GateResult>, body: string): string {
  if (ending.kind === 'waiting') return body.includes(ending.need) ? '' : ending.need
  if (ending.kind === 'answered') return (ending.doubts ?? []).map((doubt) => `⚠️ ${doubt}`).join('\n\n')
  if (ending.kind === 'done') return ''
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
