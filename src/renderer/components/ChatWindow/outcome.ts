import type { AgentStep } from '../../../shared/agent/events'
import type { AgentTask } from '../../stores/agentTasks'

/** All that an error says of itself; its cause stands in the line before it. */
const BARE_ERROR = '请求失败，请重试'

/** Why a task failed, in plain words. */
export function reasonOf(task: AgentTask): string {
  return causeStep(task)?.content.trim() ?? task.error ?? ''
}

/** The foot of a task tells its outcome and the files that it made; lines that say the same are left out. */
export function isToldByFoot(step: AgentStep, task: AgentTask): boolean {
  if (task.status === 'error') return step === causeStep(task)
  if (task.status !== 'completed') return false
  const line = step.content.trim()
  return line === '✅ 任务完成' || (task.files ?? []).some(({ path }) => line === `📄 ${path}`)
}

function causeStep({ steps, status, error }: AgentTask): AgentStep | undefined {
  const last = steps.at(-1)
  const isBare = !error || error === BARE_ERROR
  return status === 'error' && isBare && last?.metadata.isOperation ? last : undefined
}
