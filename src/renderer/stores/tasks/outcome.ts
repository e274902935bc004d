import type { AgentStep } from '../../../shared/agent/events'
import { FAILED_TEXT } from '../../../shared/agent/taskResult'
import { isOver, type AgentTask, type EndState } from './agentTask'
import { withoutEmoji } from '../../../shared/text/withoutEmoji'

/** How the page names each way in which a task can end. */
export const END_LABELS: Record<EndState, string> = {
  completed: '已完成',
  answered: '已回答',
  waiting: '等你回答',
  error: '没有完成',
  cancelled: '已停止',
}

/** Why a task failed or what it needs, in plain words; its label stands beside it. */
export function reasonOf(task: AgentTask): string {
  const { ending } = task
  if (ending?.kind === 'waiting') return ending.need
  if (ending?.kind === 'unfinished' && ending.reasons.length > 0) return ending.reasons.join('\n')
  const reason = withoutEmoji(causeStep(task)?.content ?? task.error ?? '')
  return reason.replace(
    /^任务未(完全)?完成：(共 1 项均未完成)?|^团队任务失败：|^落盘账本硬闸门拦截：|，任务未完成$/g,
    '',
  )
}

/** What the user is told at the end of a task that isn't simply over. */
export function openEnd(task: AgentTask) {
  if (!isOver(task) || task.status === 'completed' || task.status === 'answered') return undefined
  const { status } = task
  return { status, title: END_LABELS[status], reason: status === 'cancelled' ? '' : reasonOf(task) }
}

/** The end of a task tells its outcome and the files that it made; lines that say the same are left out. */
export function isToldAtEnd(step: AgentStep, task: AgentTask): boolean {
  const line = step.content.trim()
  const isOutcome = line === '✅ 任务完成' || step === causeStep(task)
  return isOutcome || (task.files ?? []).some(({ path }) => line === `📄 ${path}`)
}

export function lastSaid({ steps }: AgentTask): string | undefined {
  return steps.findLast(({ type, metadata }) => type === 'stream' && !metadata.isOperation)?.content.trim()
}

/** What a task has answered, without what the program adds about its work. */
export function answerOf(task: AgentTask): string {
  if (task.answer) return task.answer
  const said = task.roleIds ? undefined : lastSaid(task)
  return said && task.result?.includes(said) ? said : (task.result ?? '')
}

/** A result begins as a rule with the last text that the agent has said. Why a task isn't done follows it, or what it leaves. */
export function unsaidResult(task: AgentTask): string | undefined {
  const { status, error, result = '', steps, roleIds } = task
  if (roleIds) return undefined // a team's is what its roles have said
  if (!result.trim() || error || !isOver(task) || status === 'cancelled') return undefined
  if (steps.at(-1)?.content.trim() === result.trim()) return undefined
  const said = lastSaid(task)
  if (!said || !(result.includes(said) || said.includes(result.trim()))) return withoutOutcome(result)
  const unsaid = result.includes(said) ? result.split(said).at(-1)! : ''
  if (status === 'error') return withoutOutcome(unsaid).replace(causeOf(task), '').trim()
  const warnings = unsaid.split('\n\n').filter((part) => /^(?:⚠|🧹)/u.test(part))
  return warnings.join('\n\n')
}

/** That it failed is said below it. */
const withoutOutcome = (result: string) =>
  result.replace(/^(?:❌|⚠️) 任务未(?:完全)?完成.*\s*(?:【未完成的具体原因】\s*)?/mu, '').trim()

/** The line that stands beside the outcome. */
const causeOf = (task: AgentTask): string => causeStep(task)?.content.trim() ?? ''

/** Why a role of a team has failed stands in the line before its end. */
export const isBeforeFailure = ({ metadata }: AgentStep, at: number, steps: readonly AgentStep[]): boolean =>
  steps[at + 1]?.metadata.role?.end === 'failed' && metadata.isOperation === true && !metadata.role

function causeStep({ steps, status, error }: AgentTask): AgentStep | undefined {
  // Where some of a team have done their part, one role's reason isn't the team's.
  const isPartly = steps.some(({ metadata }) => metadata.role?.end === 'completed')
  const last = (!isPartly && steps.findLast(isBeforeFailure)) || steps.at(-1)
  const isBare = !error || error === FAILED_TEXT
  return status === 'error' && isBare && last?.metadata.isOperation ? last : undefined
}
