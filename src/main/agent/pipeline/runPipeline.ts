import { hasSucceeded } from '../../../shared/agent/ending'
import { explainFailure, reportOfFailure } from '../task/failure'
import { imageProblem } from '../../models/request/imageProblem'
import { runCommand } from '../../tools/commands/runCommand'
import { answerOfTurn, extractFinalContent } from '../task/state/dialog'
import { registerToolImages } from '../vision/visionContext'
import { closeTurn } from '../history/closeTurn'
import { openTurn } from '../history/openTurn'
import { rememberTask } from '../memory/rememberTask'
import { taskToolRegistry, type TaskToolRegistry } from '../toolset/registryView'
import type { AgentState } from '../task/state/AgentState'
import { withDesignSpec } from '../vision/withDesignSpec'
import { notAllowed } from '../work/judgeEnding'
import { buildAgentGraph } from './buildAgentGraph'
import type { TaskRun } from '../task/TaskRun'

/** Runs a task through the pipeline, from its first state to the result. */
export async function runPipeline(run: TaskRun, firstState: AgentState): Promise<AgentState> {
  const { task, llmProvider, services } = run
  const { stream, decisionMgr, signal, outcome, checkpoint } = task
  const start = await openTurn(run, await withDesignSpec(run, firstState))
  const analysisOnly = task.request.context._debugMode === 'analysis-only'
  let closed: Promise<void> | undefined
  const graph = buildAgentGraph({
    llmProvider,
    toolRegistry: toolsOf(run),
    stream,
    decisionMgr,
    runCommand,
    signal,
    nodes: services.nodes,
    analysisOnly,
    onNode(name, state) {
      task.state = state
      if (name === 'execute') checkpoint.save({ taskId: task.taskId })
      if (name !== 'handleError') return
      stream.emitOperation(explainFailure(state.error))
      services.reportError(reportOfFailure(task.taskId, state.error))
    },
    onResult(state, { ending = { kind: 'answered' }, finalResult }) {
      closed ??= closeTurn(task, state) // later changes by the user are reported to the next turn
      if (outcome.isKnown) return
      const result = finalResult || extractFinalContent(state)
      outcome.report({ kind: 'ended', ending, result, answer: answerOfTurn(state) })
      // Unfinished work can be resumed later, unless the user has refused it.
      const isOver =
        hasSucceeded(ending) || (ending.kind === 'unfinished' && ending.reasons[0] === notAllowed)
      checkpoint.settle(ending, isOver)
    },
  })
  try {
    const state = (task.state = await graph(start))
    if (analysisOnly && !state.error)
      outcome.report({ kind: 'ended', ending: { kind: 'answered' }, result: describeAnalysis(state) })
    else outcome.report({ kind: 'error' })
    if (!task.parent && (state.status === 'completed' || state.status === 'failed')) await rememberTask(state)
    return state
  } finally {
    if (task.state) await (closed ?? closeTurn(task, task.state))
    await checkpoint.stored
    task.calls = [...(task.state?.toolExecutions ?? []), ...task.calls]
    task.state = undefined
  }
}

/** Returns the task's tools. After a stop, they refuse every call. */
function toolsOf({ task, toolRegistry, llmProvider }: TaskRun): TaskToolRegistry {
  const tools = taskToolRegistry(toolRegistry, {
    enabledTools: task.request.enabledTools,
    acceptsImages: !imageProblem(llmProvider.config),
    onResult: (tool, _args, result) => registerToolImages(tool, result),
  })
  return {
    ...tools,
    executeTool(name, args, context) {
      task.signal.throwIfAborted()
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
