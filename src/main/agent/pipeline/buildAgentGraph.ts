import { type AgentState, mergeState, roundsLeft, type StateUpdate } from '../task/state/AgentState'
import type { AgentNodes, NodeContext } from '../task/nodes'
import { type Next, type NodeName, routes } from './routes'

interface GraphParts extends NodeContext {
  nodes: AgentNodes
  /** Whether the task ends after the analysis of its goal. */
  analysisOnly?: boolean
  /** Called before each node with its state. */
  onNode(name: NodeName, state: AgentState): void
  /** Called with the result of the finalize node, before the task is stored in memory. */
  onResult(state: AgentState, update: StateUpdate): void
}

type RunNode = (state: AgentState) => Promise<StateUpdate>

/** Returns the nodes, wrapped with the additional steps of the pipeline. */
function pipelineNodes(parts: GraphParts): Record<NodeName, RunNode> {
  const { nodes } = parts
  return {
    analyze: (state) => nodes.analyze(state, parts),
    execute: (state) => nodes.execute(state, parts),
    verify: (state) => nodes.verify(state, parts),
    completion_check: (state) => nodes.completionCheck(state, parts),
    async finalize(state) {
      const update = await nodes.finalize(state, parts)
      parts.onResult(state, update)
      return update
    },
    reflect: (state) => nodes.reflect(state, parts),
  }
}

/** The maximum number of nodes per task, which is enough for all retries. Each requirement adds to it. */
const nodeRunsOfGoal = 50
const nodeRunsOfRequirement = 6

/** Builds the pipeline. The returned function runs a task node by node and returns its final state. */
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
      const maxRuns = nodeRunsOfGoal + nodeRunsOfRequirement * state.requirements.length
      if (runs >= maxRuns || !mayWork) {
        if (next === 'reflect') return state // the result was already reported
        return run('finalize', { ...state, stop: state.stop || '已达到执行轮次上限' })
      }
      state = await run(next, state)
      next = nextNode(next, state, parts)
    }
    return state
  }
}

function nextNode(after: keyof typeof routes, state: AgentState, parts: GraphParts): Next {
  if (parts.signal.aborted) return 'end'
  if (after === 'analyze' && parts.analysisOnly) return 'end'
  return routes[after](state)
}
