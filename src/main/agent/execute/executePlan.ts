import type { AgentNode } from '../task/nodes'
import { runLoop } from './runLoop'

/** Works on a goal that wasn't split into requirements. */
export const executePlan: AgentNode = async (state, context) => {
  context.stream.emitStatus('executing', '📌 开始执行')
  const { loop, update } = await runLoop(state, [], context)
  if (loop.failure) throw loop.failure
  return { ...update, iterationCount: state.iterationCount + 1 }
}
