import { executeReactLoop } from '../loop/executeReactLoop'
import type { AgentNode } from '../pipeline/nodes'

/** Works on what is left of the plan. */
export const nodeExecute: AgentNode = async (state, context) => {
  const open = state.plan.filter((step) => step.status !== 'done')
  if (open.length === 0) return { isComplete: true, currentStepIndex: state.plan.length }
  context.stream.emitStatus('executing', `📌 执行 ${open.length} 个步骤`)
  for (const step of open) step.status = 'running'
  const loop = await executeReactLoop({ ...context, state, plan: state.plan })
  const isDone = loop.completedByLLM
  for (const step of open) step.status = isDone ? 'done' : 'failed'
  return {
    ...(loop.compacted && { compacted: loop.compacted }),
    messages: loop.addedMessages,
    toolExecutions: loop.toolRecords,
    tokenUsage: loop.tokenUsage,
    currentStepIndex: isDone ? state.plan.length : state.plan.findIndex((step) => step.status !== 'done'),
    iterationCount: state.iterationCount + 1,
    isComplete: true,
    completedByLLM: isDone,
    stalled: !isDone,
    status: isDone ? 'completed' : 'failed',
  }
}
