import type { PlanStep } from '../../../../shared/agent/work'
import type { EvalSignal } from '../../answers/evalSignal'
import { allStepsDone, nextStep } from '../../prompts/closingMessages'

interface PlanProgress {
  notices: string[]
  /** What the model is told when its work goes on. */
  order?: string
  /** The open steps as they were last told. */
  remaining?: string
}

const shortened = (text: string) => text.slice(0, 80)
const isOpen = ({ status }: PlanStep) => status !== 'done'

/** Takes over into the plan what an answer says of its steps: by marks, or by a list of what is left. */
export function followPlan(
  plan: PlanStep[],
  text: string,
  signal: EvalSignal,
  lastRemaining: string,
): PlanProgress {
  const marked = markDone(plan, text)
  const notices = [...marked.notices, ...reconcile(plan, signal)]
  const isOneOfSeveral = plan.length > 1 && signal.kind === 'none' && !text.includes('【评估】')
  const remaining = isOneOfSeveral ? remainingSteps(plan) : ''
  const isNews = remaining !== '' && remaining !== lastRemaining
  if (isNews) notices.push(`📋 剩余任务：${remaining}`)
  return { notices, order: marked.order, ...(isNews && { remaining }) }
}

function markDone(plan: PlanStep[], text: string): PlanProgress {
  const numbers = [...text.matchAll(/【步骤完成】\s*(\d+)/g)].map(([, number]) => Number(number))
  const named = new Set(numbers.filter((number) => number >= 1 && number <= plan.length))
  const news = plan.filter((step, at) => named.has(at + 1) && isOpen(step))
  if (news.length === 0) return { notices: [] }
  for (const step of news) step.status = 'done'
  const notices = [`✅ 步骤推进：${named.size} 个步骤标记完成（${countDone(plan)}/${plan.length}）`]
  const next = plan.findIndex(isOpen)
  const step = plan[next]
  if (!step) return { notices: [...notices, '✅ 所有计划步骤已完成，等待最终验证'], order: allStepsDone }
  notices.push(`➡️ 进入下一步：${shortened(step.description)}`)
  return { notices, order: nextStep(step, next + 1) }
}

/** What a model lists as left is open, and all else is done. */
function reconcile(plan: PlanStep[], signal: EvalSignal): string[] {
  if (signal.kind !== 'incomplete' || signal.source === 'protocol') return []
  const left = new Set(
    signal.tasks.map(({ step = 0 }) => step).filter((step) => step >= 1 && step <= plan.length),
  )
  if (left.size === 0) return []
  const reopened = plan.filter((step, at) => left.has(at + 1) && !isOpen(step))
  const finished = plan.filter((step, at) => !left.has(at + 1) && isOpen(step))
  for (const step of reopened) step.status = 'pending'
  for (const step of finished) step.status = 'done'
  if (reopened.length + finished.length === 0) return []
  const back = reopened.length > 0 ? `，${reopened.length} 个回到未完成` : ''
  return [`✅ 评估对账：${finished.length} 个步骤判为已完成${back}（${countDone(plan)}/${plan.length}）`]
}

function remainingSteps(plan: PlanStep[]): string {
  return plan.flatMap((step, at) => (isOpen(step) ? `步骤 ${at + 1}：${step.description}` : [])).join('；')
}

/** Closes all steps that nobody has marked; answers how many there were. */
export function finishPlan(plan: PlanStep[]): number {
  const open = plan.filter(isOpen)
  for (const step of open) step.status = 'done'
  return open.length
}

function countDone(plan: PlanStep[]): number {
  return plan.filter((step) => !isOpen(step)).length
}
