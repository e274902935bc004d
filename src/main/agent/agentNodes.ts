import type { AgentNodes } from './task/nodes'
import { nodeAnalyze } from './analyze/nodeAnalyze'
import { nodeExecute } from './execute/nodeExecute'
import { nodeCompletionCheck } from './finish/nodeCompletionCheck'
import { nodeFinalize } from './finish/nodeFinalize'
import { nodeReflect } from './reflect/nodeReflect'
import { nodeVerify } from './verify/nodeVerify'

/** The nodes of the pipeline graph. */
export const agentNodes: AgentNodes = {
  analyze: nodeAnalyze,
  execute: nodeExecute,
  verify: nodeVerify(),
  completionCheck: nodeCompletionCheck,
  finalize: nodeFinalize,
  reflect: nodeReflect,
}
