import { currentTask } from '../../base/program/taskContext'
import { keepCheckpoints, saveCheckpoint, settleCheckpoint } from '../task/checkpoints'
import { noteToolImage } from '../task/images'
import { extractFinalContent } from '../task/dialog'
import type { AgentState } from '../task/state'
import { taskToolRegistry, type TaskToolRegistry } from '../task/registryView'
import { withDesignSpec } from './designSpec'
import { explainFailure } from '../task/failure'
import { buildAgentGraph, type GraphParts } from './graph'
import type { TaskRun } from './task'

/** Takes a task through the pipeline graph, from its first state to its verdict. */
export async function runPipeline(task: TaskRun, firstState: AgentState): Promise<AgentState> {
  const { taskId, stream, ending } = task
  const start = await withDesignSpec(task, firstState)
  let state = start
  const parts: GraphParts = {
    ...task,
    nodes: task.services.nodes,
    toolRegistry: toolsOf(task, start.category),
    searchEnabled: task.options.metadata?.searchEnabled,
    analysisOnly: task.options.metadata?._debugMode === 'analysis-only',
    onNode(name, current) {
      state = current
      stream.tracker.begin(name)
      if (name === 'execute') saveCheckpoint({ taskId })
      if (name === 'handleError') stream.emitOperation(explainFailure(current.error))
    },
    onVerdict(current, { status, finalResult }) {
      if (ending.isKnown) return
      const isCompleted = status === 'completed'
      ending.tell({
        kind: isCompleted ? 'completed' : 'failed',
        result: finalResult || extractFinalContent(current),
      })
      settleCheckpoint(taskId, isCompleted)
    },
  }
  const forget = keepCheckpoints(taskId, () => state)
  try {
    state = await buildAgentGraph(parts)(start)
  } finally {
    forget()
  }
  if (parts.analysisOnly && !state.error) ending.tell({ kind: 'completed', result: describeAnalysis(state) })
  else ending.tell({ kind: 'error' })
  return state
}

/** After a stop no tool runs any more, whoever still calls one. */
function toolsOf({ toolRegistry, options }: TaskRun, category: string): TaskToolRegistry {
  const { enabledTools, searchEnabled } = options.metadata ?? {}
  const tools = taskToolRegistry(toolRegistry, {
    enabledTools,
    searchEnabled,
    category,
    onResult: (name, _args, result) => noteToolImage(name, result),
  })
  return {
    ...tools,
    executeTool(name, args, context) {
      currentTask()?.signal.throwIfAborted()
      return tools.executeTool(name, args, context)
    },
  }
}

function describeAnalysis({ understanding, requirements }: AgentState): string {
  const lines = requirements.map(
    ({ priority, title, description }, index) => `${index + 1}. [${priority}] ${title} — ${description}`,
  )
  return [understanding, ...lines].filter(Boolean).join('\n')
}
