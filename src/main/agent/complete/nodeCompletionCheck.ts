/*
 * Ends a run as completed if completedByLLM is set, otherwise as failed.
 */
import type { AgentNodes } from '../../engine/run/nodes'

export const nodeCompletionCheck: AgentNodes['completionCheck'] = async (state) => ({
  status: state.completedByLLM ? 'completed' : 'failed',
})
