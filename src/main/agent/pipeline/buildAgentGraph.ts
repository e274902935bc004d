import { type AgentState, mergeState, roundsLeft, type StateUpdate } from '../task/state/AgentState'
import {
  afterVerify,
  beforeExecute,
  beforeFinalize,
  completeAnsweredQuestion,
  resetCounters,
  skipVerify,
} from './nodeHooks'
import type { AgentNodes, NodeContext } from '../task/nodes'
import { type Next, type NodeName, routes, tooManyEvaluations } from './routes'

interface GraphParts extends NodeContext {
  nodes: AgentNodes
  /** The task ends with the understanding of its goal. */
  analysisOnly?: boolean
  /** Hears the state with which each node begins. */
  onNode(name: NodeName, state: AgentState): void
  /** Hears finalize's verdict, before anything is remembered of the task. */
  onVerdict(state: AgentState, update: StateUpdate): void
}

type RunNode = (state: AgentState) => Promise<StateUpdate>

/** Each node with what the pipeline adds to it. */
function pipelineNodes(parts: GraphParts): Record<NodeName, RunNode> {
  const { nodes } = parts
  return {
    analyze: (state) => nodes.analyze(state, parts),
    async execute(state) {
      const added = beforeExecute(state)
      return { ...added, ...(await nodes.execute({ ...state, ...added }, parts)) }
    },
    async verify(state) {
      const known = skipVerify(state)
      return known ?? afterVerify(state, await nodes.verify(state, parts))
    },
    async human_intervention(state) {
      return { ...(await nodes.humanIntervention(state, parts)), ...resetCounters }
    },
    async completion_check(state) {
      // The page would take the task as over, and the user as free to ask for more.
      parts.stream.renameStatus('completed', 'outputting')
      return completeAnsweredQuestion(state) ?? nodes.completionCheck(state, parts)
    },
    async finalize(state) {
      const settled = beforeFinalize(state)
      // The page knows a failed task as one with an error; "failed" itself doesn't end it there.
      parts.stream.renameStatus('failed', 'error')
      parts.stream.renameStatus('completed', 'completed')
      const update = await nodes.finalize({ ...state, ...settled }, parts)
      parts.onVerdict(state, update)
      return { ...settled, ...update }
    },
    reflect: (state) => nodes.reflect(state, parts),
    handleError: (state) => nodes.handleError(state, parts),
  }
}

/** About 23 requirements without a retry. */
const maxNodeRuns = 50

/** The pipeline: takes a task from its first state, node by node, to the last one. */
export function buildAgentGraph(parts: GraphParts): (start: AgentState) => Promise<AgentState> {
  const nodes = pipelineNodes(parts)
  const run = async (name: NodeName, state: AgentState) => {
    parts.onNode(name, state)
    return mergeState(state, await nodes[name](state))
  }
  return async (start) => {
    let state = start
    let next = nextNode('start', state, parts)
    for (let runs = 0; next !== 'end'; runs++) {
      const mayWork = next !== 'execute' || roundsLeft(state) > 0
      if (runs === maxNodeRuns || !mayWork) {
        if (next === 'reflect') return state // the verdict is known
        parts.stream.emitOperation('⚠️ 已达到执行轮次上限，整理现有结果')
        return run('finalize', state)
      }
      state = await run(next, state)
      next = nextNode(next, state, parts)
    }
    return state
  }
}

function nextNode(after: keyof typeof routes, state: AgentState, parts: GraphParts): Next {
  if (parts.signal.aborted) return 'end'
  if (after === 'analyze' && parts.analysisOnly && !state.error) return 'end'
  const next = routes[after](state)
  const reason = after === 'verify' && next === 'human_intervention' && tooManyEvaluations(state)
  if (reason) parts.stream.emitOperation(reason)
  return next
}
