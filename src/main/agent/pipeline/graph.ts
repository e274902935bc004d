/*
 * Assembles the agent's nodes into a LangGraph graph. pipelineNodes wraps the plain nodes with the
 * decisions of aroundNodes, and buildAgentGraph connects the wrapped nodes with the routes.
 * Control alternates between the two: a node returns a partial state, the graph merges it through
 * the state channels, and a route picks the next node from the merged state. The abort signal is
 * looked at between nodes, so a running node has to react to it by itself.
 */
import type { LLMProvider } from '../../models/request/types'
import type { HumanDecisionManager } from '../task/decisions'
import { type AgentState, agentStateChannels } from '../task/state'
import type { StreamingManager } from '../task/stream'
import type { TaskToolRegistry } from '../task/registryView'
import { loadGraphLibrary } from './graphLibrary'
import type { AgentNodes } from './nodes'
import {
  afterVerify,
  answeredQuestion,
  freshCounters,
  settledWork,
  stateForVerify,
  stepForSentBackTask,
  verdictWithoutCheck,
} from './aroundNodes'
import { type Next, type NodeName, routes, tooManyEvaluations } from './routes'

export interface GraphParts {
  nodes: AgentNodes
  llmProvider: LLMProvider
  toolRegistry: TaskToolRegistry
  stream: StreamingManager
  decisionMgr: HumanDecisionManager
  signal: AbortSignal
  searchEnabled?: boolean
  /** The task ends with the understanding of its goal. */
  analysisOnly?: boolean
  /** Hears the state with which each node begins. */
  onNode(name: NodeName, state: AgentState): void
  /** Hears finalize's verdict, before anything is remembered of the task. */
  onVerdict(state: AgentState, update: Partial<AgentState>): void
}

/**
 * Returns just the changed fields; whatever a wrapper leaves out of its result doesn't reach the
 * next node.
 */
type RunNode = (state: AgentState) => Promise<Partial<AgentState>>

/** Each node with what the pipeline adds to it. */
export function pipelineNodes(parts: GraphParts): Record<NodeName, RunNode> {
  const { nodes, llmProvider, toolRegistry, stream, decisionMgr, signal } = parts
  return {
    analyze: (state) => nodes.analyze(state, llmProvider, stream, decisionMgr, signal),
    async execute(state) {
      const added = stepForSentBackTask(state)
      // The node has to see the added step now, as the graph merges it into the state only after
      // the node returns.
      const current = { ...state, ...added }
      const update = await nodes.execute(
        current,
        llmProvider,
        toolRegistry,
        stream,
        decisionMgr,
        signal,
        parts.searchEnabled,
      )
      // `added` is returned as well, or the new plan step would be lost when the node's update
      // doesn't mention the plan. Where both set a field, the node's value wins.
      return { ...added, ...update }
    },
    async verify(state) {
      const known = verdictWithoutCheck(state)
      // An empty object is a verdict too: it is truthy, so the node is skipped and the state stays
      // as it is.
      if (known) return known
      // The node may get an adjusted state, such as one with an empty category before the task has
      // written a file. afterVerify then works with the real state.
      const update = await nodes.verify(stateForVerify(state), stream, decisionMgr, llmProvider)
      return afterVerify(state, update)
    },
    // The counters are spread last, so they start afresh whatever the node returns.
    human_intervention: async (state) => ({
      ...(await nodes.humanIntervention(state, stream, decisionMgr)),
      ...freshCounters,
    }),
    // A question that counts as answered is closed here, and the completionCheck node doesn't run.
    completion_check: async (state) => answeredQuestion(state) ?? nodes.completionCheck(state, stream),
    async finalize(state) {
      // Settled before the node runs, so that finalize judges the final status of the plan steps.
      // The same fields are returned below to keep them in the state.
      const settled = settledWork(state)
      // The page knows a failed task as one with an error; "failed" itself doesn't end it there.
      stream.renameStatus('failed', 'error')
      const update = await nodes.finalize({ ...state, ...settled }, stream)
      // Receives the state from before the settling; the settled fields are not part of either
      // argument unless finalize returns them.
      parts.onVerdict(state, update)
      return { ...settled, ...update }
    },
    reflect: (state) => nodes.reflect(state, stream, llmProvider),
    handleError: (state) => nodes.handleError(state, stream),
  }
}

interface AgentGraph {
  /** Gives the state after each step. */
  stream(
    start: AgentState,
    options: { streamMode: 'values'; recursionLimit: number },
  ): Promise<AsyncIterable<AgentState>>
}

/** The pipeline as a graph. */
export async function buildAgentGraph(parts: GraphParts): Promise<AgentGraph> {
  // Loaded when a graph is built rather than with a static import, as loading the library blocks
  // the program.
  const { END, START, StateGraph } = await loadGraphLibrary()
  const nodes = pipelineNodes(parts)
  const begin = (name: NodeName) => (state: AgentState) => {
    parts.onNode(name, state)
    return nodes[name](state)
  }
  const after = (choose: (state: AgentState) => Next) => (state: AgentState) => {
    // After an abort the task ends without passing through finalize, so onVerdict isn't called if
    // finalize hasn't run yet.
    const next = parts.signal.aborted ? 'end' : choose(state)
    return next === 'end' ? END : next
  }
  const afterVerifying = (state: AgentState): Next => {
    const next = routes.verify(state)
    const reason = tooManyEvaluations(state)
    // The reason is told only when the route really leads to a person; too many evaluations alone
    // don't emit it.
    if (next === 'human_intervention' && reason) parts.stream.emitOperation(reason)
    return next
  }

  const graph = new StateGraph<AgentState>({ channels: agentStateChannels })
    .addNode('analyze', begin('analyze'))
    .addNode('execute', begin('execute'))
    .addNode('verify', begin('verify'))
    .addNode('human_intervention', begin('human_intervention'))
    .addNode('completion_check', begin('completion_check'))
    .addNode('finalize', begin('finalize'))
    .addNode('reflect', begin('reflect'))
    .addNode('handleError', begin('handleError'))
    .addConditionalEdges(START, after(routes.start))
    .addConditionalEdges(
      'analyze',
      after((state) => (parts.analysisOnly && !state.error ? 'end' : routes.analyze(state))),
    )
    .addConditionalEdges('execute', after(routes.execute))
    .addConditionalEdges('verify', after(afterVerifying))
    .addConditionalEdges('human_intervention', after(routes.human_intervention))
    .addConditionalEdges('completion_check', after(routes.completion_check))
    .addConditionalEdges('finalize', after(routes.finalize))
    .addEdge('reflect', END)
    .addEdge('handleError', END)
  return graph.compile() as unknown as AgentGraph // the library loses sight of the state's type
}
