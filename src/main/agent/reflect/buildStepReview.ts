import type { AgentState } from '../task/state/AgentState'

/** Describes the final status of each plan step. Returns nothing for a single step, which is the goal itself. */
export function buildStepReview({ plan }: Pick<AgentState, 'plan'>): string[] {
  if (plan.length < 2) return []
  const open = plan.filter(({ status }) => status !== 'done').length
  const steps = plan.map(({ status, description, verification, reason }, index) => {
    const step = `步骤 ${index + 1}: ${description}`
    const check = verification ? `（验收：${verification}）` : ''
    if (status === 'done') return `  ✅ ${step}${check}`
    if (status === 'failed') return `  ❌ ${step}${reason ? `\n     原因: ${reason}` : ''}`
    return `  ⏳ ${step}${check}${reason ? `\n     说明: ${reason}` : ''}`
  })
  const end = open > 0 ? [`⚠️ 未完成 ${open} 个步骤，可继续追问 AI 补做。`] : []
  return ['步骤完成情况:', ...steps, ...end]
}
