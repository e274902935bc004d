import type { AgentNodes } from '../engine/run/nodes'
import { nodeAnalyze } from './analyze/nodeAnalyze'
import { nodeCompletionCheck } from './complete/nodeCompletionCheck'
import { nodeExecute } from './execute/nodeExecute'
import { nodeError } from './finalize/nodeError'
import { nodeFinalize } from './finalize/nodeFinalize'
import { nodeReflect } from './reflect/nodeReflect'
import { nodeHumanIntervention } from './verify/nodeHumanIntervention'
import { nodeVerify } from './verify/nodeVerify'

/** What the engine's graph is given to do the work. */
export const agentNodes: AgentNodes = {
  analyze: nodeAnalyze,
  execute: nodeExecute,
  verify: nodeVerify,
  humanIntervention: nodeHumanIntervention,
  completionCheck: nodeCompletionCheck,
  finalize: nodeFinalize,
  handleError: nodeError,
  reflect: nodeReflect,
}
