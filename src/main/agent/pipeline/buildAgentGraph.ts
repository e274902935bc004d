import { type AgentState, mergeState, roundsLeft, type StateUpdate } from '../task/state/AgentState'
import { heedLastWord, skipVerify } from './nodeHooks'
import type { AgentNodes, NodeContext } from '../task/nodes'
import { type Next, type NodeName, routes } from './routes'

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
    execute: (state) => nodes.execute(state, parts),
    verify: async (state) => skipVerify(state) ?? heedLastWord(state, await nodes.verify(state, parts)),
    human_intervention: (state) => nodes.humanIntervention(state, parts),
    completion_check(state) {
      // The page would take the task as over, and the user as free to ask for more.
      parts.stream.renameStatus('completed', 'outputting')
      return nodes.completionCheck(state, parts)
    },
    async finalize(state) {
      // The page knows a failed task as one with an error; "failed" itself doesn't end it there.
      parts.stream.renameStatus('failed', 'error')
      parts.stream.renameStatus('completed', 'completed')
      const update = await nodes.finalize(state, parts)
      parts.onVerdict(state, update)
      return update
    },
    reflect: (state) => nodes.reflect(state, parts),
    handleError: (state) => nodes.handleError(state, parts),
  }
}

/** Enough for all retries of a goal; each requirement adds its own. */
const nodeRunsOfGoal = 50
const nodeRunsOfRequirement = 6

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
      const mostRuns = nodeRunsOfGoal + nodeRunsOfRequirement * state.requirements.length
      if (runs >= mostRuns || !mayWork) {
        if (next === 'reflect') return state // the verdict is known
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
  if (after === 'analyze' && parts.analysisOnly && !state.error) return 'end'
  return routes[after](state)
}
