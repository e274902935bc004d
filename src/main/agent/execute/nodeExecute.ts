import type { AgentNode } from '../pipeline/nodes'
import { ToolLoop } from './ToolLoop'

/** Works on what is left of the plan. */
export const nodeExecute: AgentNode = async (state, context) => {
  const open = state.plan.filter((step) => step.status !== 'done')
  if (open.length === 0) return { isComplete: true, currentStepIndex: state.plan.length }
  context.stream.emitStatus('executing', `📌 执行 ${open.length} 个步骤`)
  for (const step of open) step.status = 'running'
  const loop = new ToolLoop({ ...context, state })
  const isDone = (await loop.run()) === 'done'
  for (const step of open) step.status = isDone ? 'done' : 'failed'
  return {
    messages: loop.messages,
    toolExecutions: loop.records,
    tokenUsage: loop.tokenUsage,
    currentStepIndex: isDone ? state.plan.length : state.plan.findIndex((step) => step.status !== 'done'),
    iterationCount: state.iterationCount + 1,
    isComplete: true,
    completedByLLM: isDone,
    stalled: !isDone,
    status: isDone ? 'completed' : 'failed',
  }
}
