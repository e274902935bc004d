/*
 * Builds the graph for one run, follows it through callbacks and tells the task's ending. onNode
 * keeps task.state current while the graph moves on, and onVerdict passes the result to the ending
 * and the checkpoint. The tools handed to the graph are wrapped so that they obey the task's stop
 * signal.
 */
import { explainFailure } from '../task/failure'
import { extractFinalContent } from '../task/dialog'
import { noteToolImage } from '../task/images'
import { taskToolRegistry, type TaskToolRegistry } from '../task/registryView'
import type { AgentState } from '../task/state'
import { withDesignSpec } from './designSpec'
import { buildAgentGraph } from './graph'
import type { TaskRun } from './TaskRun'

/** Takes a task through the pipeline graph, from its first state to its verdict. */
export async function runPipeline(run: TaskRun, firstState: AgentState): Promise<AgentState> {
  const { task, llmProvider, services, options } = run
  const { stream, decisionMgr, signal, ending, checkpoint } = task
  const start = await withDesignSpec(run, firstState)
  const analysisOnly = options.metadata?._debugMode === 'analysis-only'
  const graph = buildAgentGraph({
    llmProvider,
    toolRegistry: toolsOf(run, start.category),
    stream,
    decisionMgr,
    signal,
    nodes: services.nodes,
    analysisOnly,
    onNode(name, state) {
      task.state = state
      stream.tracker.begin(name)
      if (name === 'execute') checkpoint.save({ taskId: task.taskId })
      if (name === 'handleError') stream.emitOperation(explainFailure(state.error))
    },
    onVerdict(state, { status, finalResult }) {
      // An end told earlier, for example by a stop, stands, and the checkpoint isn't settled by
      // this verdict.
      if (ending.isKnown) return
      const isCompleted = status === 'completed'
      ending.tell({
        kind: isCompleted ? 'completed' : 'failed',
        result: finalResult || extractFinalContent(state),
      })
      checkpoint.settle(isCompleted)
    },
  })
  try {
    const state = (task.state = await graph(start))
    // An analysis-only run without an error gets the analysis itself as its result.
    if (analysisOnly && !state.error) ending.tell({ kind: 'completed', result: describeAnalysis(state) })
    else ending.tell({ kind: 'error' })
    return state
  } finally {
    // Runs whether the graph returns or throws, so task.state is never left over from a finished
    // run.
    checkpoint.send()
    task.state = undefined
  }
}

/** After a stop no tool runs any more, whoever still calls one. */
function toolsOf({ task, toolRegistry, options }: TaskRun, category: string): TaskToolRegistry {
  const { enabledTools, searchEnabled } = options.metadata ?? {}
  const tools = taskToolRegistry(toolRegistry, {
    enabledTools,
    searchEnabled,
    category,
    onResult: (tool, _args, result) => noteToolImage(tool, result),
  })
  // The spread copies own properties only, so a registry whose methods sit on a prototype would
  // lose them here.
  return {
    ...tools,
    executeTool(name, args, context) {
      // Checked at each call, since the stop can come long after the tools were handed out. The
      // method isn't async, so the error is thrown directly instead of rejecting a promise.
      task.signal.throwIfAborted()
      return tools.executeTool(name, args, context)
    },
  }
}

function describeAnalysis({ understanding, requirements }: AgentState): string {
  // The first requirement, with priority high, becomes "1. [high] title — description".
  const lines = requirements.map(
    ({ priority, title, description }, index) => `${index + 1}. [${priority}] ${title} — ${description}`,
  )
  // An empty understanding is dropped, so the text doesn't begin with a blank line.
  return [understanding, ...lines].filter(Boolean).join('\n')
}
