import { FAILED_TEXT } from '../../shared/agent/requests'
import { reportErrorToUser } from './task/questions/questions'
import type { AgentNodes } from './pipeline/nodes'
import { nodeAnalyze } from './analyze/nodeAnalyze'
import { nodeExecute } from './execute/nodeExecute'
import { nodeReflect } from './reflect/nodeReflect'
import { nodeFinalize } from './finish/nodeFinalize'

/** What the engine's graph is given to do the work. */
export const agentNodes: AgentNodes = {
  analyze: nodeAnalyze,
  execute: nodeExecute,
  finalize: nodeFinalize,

  /** Takes the model's word for its work. */
  verify: async () => ({}),

  completionCheck: async (state) => ({ status: state.completedByLLM ? 'completed' : 'failed' }),

  /** Asks the user how to go on with a task that gets no further by itself. */
  async humanIntervention(state, { decisionMgr }) {
    const problem = state.verificationReport || '任务反复尝试后仍未完成'
    const answer = await reportErrorToUser(decisionMgr, problem, [], 'task', {})
    return answer.action === 'modify'
      ? { humanInterventionAction: 'guide', humanInterventionGuidance: answer.choiceText }
      : { humanInterventionAction: answer.action, humanInterventionGuidance: '' }
  },

  /** Ends a task whose work left an error. */
  async handleError(state, { stream }) {
    stream.emitError(FAILED_TEXT)
    stream.emitStatus('error')
    stream.emitComplete(FAILED_TEXT, state.generatedFiles, [], state.tokenUsage)
    return { finalResult: `任务失败：${FAILED_TEXT}`, status: 'error' }
  },

  reflect: nodeReflect,
}
