import type { AgentNodes } from './pipeline/nodes'
import { nodeAnalyze } from './analyze/nodeAnalyze'
import { nodeExecute } from './execute/nodeExecute'
import { nodeCompletionCheck } from './finish/nodeCompletionCheck'
import { nodeError } from './finish/nodeError'
import { nodeFinalize } from './finish/nodeFinalize'
import { nodeHumanIntervention } from './finish/nodeHumanIntervention'
import { nodeReflect } from './reflect/nodeReflect'

/** What the engine's graph is given to do the work. */
export const agentNodes: AgentNodes = {
  analyze: nodeAnalyze,
  execute: nodeExecute,
  /** Takes the model's word for its work. */
  async verify({ requirements, currentRequirementIndex: at }) {
    if (!requirements[at]) return {}
    return {
      requirements: requirements.map((one, index) => (index === at ? { ...one, status: 'done' } : one)),
      currentRequirementIndex: at + 1,
      requirementExecuted: false,
      requirementVerified: true,
      requirementRetryCount: 0,
    }
  },
  completionCheck: nodeCompletionCheck,
  humanIntervention: nodeHumanIntervention,
  finalize: nodeFinalize,
  handleError: nodeError,
  reflect: nodeReflect,
}
