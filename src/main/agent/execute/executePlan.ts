import type { PlanStep } from '../../../shared/agent/work'
import type { ReactLoopResult } from '../loop/executeReactLoop'
import type { AgentNode } from '../task/nodes'
import { runLoop } from './runLoop'

/** Works on all that is left of the plan in one run of the loop. */
export const executePlan: AgentNode = async (state, context) => {
  const { plan, currentStepIndex: first } = state
  const { stream } = context
  const open = plan.slice(first).filter(isOpen)
  if (open.length === 0) return { isComplete: true, currentStepIndex: plan.length }
  stream.emitStatus('executing', `📌 执行步骤 ${first + 1}-${plan.length}/${plan.length}`)
  if (plan.length > 1) stream.emitOperation(`📌 执行 ${open.length} 个步骤：${namesOf(open)}`)
  for (const step of open) step.status = 'running'
  const { loop, made } = await runLoop(state, { plan }, context)
  if (loop.failure) throw loop.failure
  if (loop.completedByLLM) for (const step of plan.filter(isOpen)) step.status = 'done'
  const next = plan.findIndex(isOpen)
  const isStalled = hasStalled(loop)
  return {
    ...made,
    currentStepIndex: next < 0 ? plan.length : next,
    iterationCount: state.iterationCount + 1,
    isComplete: loop.isComplete,
    status: loop.completedByLLM ? 'completed' : isStalled ? 'failed' : state.status,
    stalled: isStalled,
  }
}

const isOpen = ({ status }: PlanStep): boolean => status !== 'done'
const hasStalled = (loop: ReactLoopResult): boolean => loop.isComplete && !loop.completedByLLM
const namesOf = (steps: PlanStep[]): string =>
  steps.map(({ description }) => description.slice(0, 50)).join(' → ')
