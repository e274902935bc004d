import type { AgentStep } from '../../../shared/agent/events'
import { FAILED_TEXT } from '../../../shared/agent/taskResult'
import { isOver, type AgentTask, type EndState } from './agentTask'
import { withoutEmoji } from '../../../shared/text/withoutEmoji'

/** The labels for the final states of a task. */
export const END_LABELS: Record<EndState, string> = {
  completed: '已完成',
  answered: '已回答',
  waiting: '等你回答',
  error: '没有完成',
  cancelled: '已停止',
}

/** Returns why a task failed or what it needs, without the words that its label repeats. */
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

/** Returns the message at the end of a task that wasn't completed or answered; undefined for other tasks. */
export function endMessage(task: AgentTask) {
  if (!isOver(task) || task.status === 'completed' || task.status === 'answered') return undefined
  const { status } = task
  return { status, title: END_LABELS[status], reason: status === 'cancelled' ? '' : reasonOf(task) }
}

/** Returns whether a step only repeats the outcome or a file, which are shown at the end of the task. */
export function isRepeatedAtEnd(step: AgentStep, task: AgentTask): boolean {
  const line = step.content.trim()
  const { ending } = task
  const isReason =
    ending?.kind === 'unfinished' && ending.reasons.length > 0 && line.endsWith(ending.reasons.join('；'))
  const isOutcome = line === '✅ 任务完成' || isReason || step === causeStep(task)
  return isOutcome || (task.files ?? []).some(({ path }) => line === `📄 ${path}`)
}

export function lastText({ steps }: AgentTask): string | undefined {
  return steps.findLast(isText)?.content.trim()
}

const isText = ({ type, metadata }: AgentStep) => type === 'stream' && !metadata.isOperation

/** Returns the last text of a single agent, or that of each role of a team. */
export function lastTexts({ steps }: AgentTask): string[] {
  const texts = steps.filter(isText)
  const roleOf = (step?: AgentStep) => /^team-[^/]*/.exec(step?.metadata.streamGroupId ?? '')?.[0]
  const isLast = (step: AgentStep, at: number) =>
    at === texts.length - 1 || roleOf(step) !== roleOf(texts[at + 1])
  return texts.filter(isLast).map(({ content }) => content.trim())
}

/** Returns a task's answer without the program's notes about its work. */
export function answerOf(task: AgentTask): string {
  if (task.answer) return task.answer
  const answerText = task.roleIds ? undefined : lastText(task)
  return answerText && task.result?.includes(answerText) ? answerText : (task.result ?? '')
}

/**
 * Returns the part of a result that isn't in the agent's last
 * text: usually why the task is unfinished, or warnings.
 */
export function unshownResult(task: AgentTask): string | undefined {
  const { status, error, result = '', steps, roleIds } = task
  if (!result.trim() || error || !isOver(task) || status === 'cancelled') return undefined
  if (steps.at(-1)?.content.trim() === result.trim()) return undefined
  if (status === 'waiting' && result.trim() === reasonOf(task)) return undefined // shown as the question
  const answerText = lastText(task)
  if (!answerText || !(result.includes(answerText) || answerText.includes(result.trim())))
    return roleIds ? undefined : withoutOutcome(result) // a team's result consists of the texts of its roles
  const rest = result.includes(answerText) ? result.split(answerText).at(-1)! : ''
  if (status === 'error') return withoutOutcome(rest).replace(causeOf(task), '').trim()
  const warnings = rest.split('\n\n').filter((part) => /^(?:⚠|🧹)/u.test(part))
  return warnings.join('\n\n')
}

/** Removes the heading that says that the task failed, because the page shows that separately. */
const withoutOutcome = (result: string) =>
  result.replace(/^(?:❌|⚠️) 任务未(?:完全)?完成.*\s*(?:【未完成的具体原因】\s*)?/mu, '').trim()

/** Returns the line that is shown as the reason for the outcome. */
const causeOf = (task: AgentTask): string => causeStep(task)?.content.trim() ?? ''

/** Returns whether a step explains why a team's role failed. It precedes the role's last step. */
export const isBeforeFailure = ({ metadata }: AgentStep, at: number, steps: readonly AgentStep[]): boolean =>
  steps[at + 1]?.metadata.role?.end === 'failed' && metadata.isOperation === true && !metadata.role

function causeStep({ steps, status, error }: AgentTask): AgentStep | undefined {
  // If other roles were successful, one role's reason doesn't apply to the whole team.
  const isPartly = steps.some(({ metadata }) => metadata.role?.end === 'completed')
  const last = (!isPartly && steps.findLast(isBeforeFailure)) || steps.at(-1)
  const isBare = !error || error === FAILED_TEXT
  return status === 'error' && isBare && last?.metadata.isOperation ? last : undefined
}
