/*
 * Opens a turn, drives the graph through it and closes the turn again, whether the graph returns
 * or throws. While the graph runs, its callbacks keep the task's state and calls current, save
 * checkpoints and report the outcome. The task object carries this shared state, and the cleanup
 * at the end relies on what the callbacks left there.
 */
import { hasSucceeded } from '../../../shared/agent/ending'
import type { TokenUsage } from '../../../shared/agent/usage'
import { imageProblem } from '../../models/request/imageProblem'
import { runCommand } from '../../tools/commands/runCommand'
import { TOOL_ALIASES_IN_AGENTS } from '../../tools/registry/toolNames'
import { answerOfTurn } from '../task/state/dialog'
import { registerToolImages } from '../vision/visionContext'
import { closeTurn } from '../history/closeTurn'
import { openTurn } from '../history/openTurn'
import { rememberTask } from '../memory/rememberTask'
import { taskToolRegistry, type TaskToolRegistry } from '../toolset/registryView'
import { type AgentState, hasSuccessor } from '../task/state/AgentState'
import { withDesignSpec } from '../vision/withDesignSpec'
import { notAllowed } from '../outcome/judgeEnding'
import { buildAgentGraph } from './buildAgentGraph'
import type { TaskRun } from '../task/TaskRun'

/** Runs a task through the pipeline, and reports its outcome. Returns the token usage. */
export async function runPipeline(run: TaskRun, firstState: AgentState): Promise<TokenUsage> {
  const { task, llmProvider, services } = run
  const { stream, decisionMgr, signal, outcome, checkpoint } = task
  // The design spec is added first, so openTurn already receives the state that contains it.
  const start = await openTurn(run, await withDesignSpec(run, firstState))
  const missing = missingTools(run)
  // Only a warning: the run goes on with the tools that exist.
  if (missing.length > 0)
    stream.emitOperation(
      `⚠️ 这个智能体的工具现在用不了：${missing.join('、')}。提供它们的插件或 MCP 服务器没有运行`,
    )
  const analysisOnly = task.request.context._debugMode === 'analysis-only'
  // Shared by onResult and the finally block, so that the turn is closed once, by whichever comes
  // first.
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
      // Starts afresh at each node, so task.calls holds only what came after the latest node was
      // announced.
      task.calls = []
      if (name === 'execute' || name === 'verify') checkpoint.save()
    },
    // A result without an ending counts as answered, with an empty text.
    onResult(state, { ending = { kind: 'answered' }, finalResult = '' }) {
      closed ??= closeTurn(task, state) // later changes by the user are reported to the next turn
      // Stands after closeTurn, so the turn is closed even if a stop or another end was reported
      // before.
      if (outcome.isKnown) return
      outcome.report({ kind: 'ended', ending, result: finalResult, answer: answerOfTurn(state) })
      // Unfinished work can be resumed later, unless the user has refused it.
      const isOver =
        hasSucceeded(ending) || (ending.kind === 'unfinished' && ending.reasons[0] === notAllowed)
      checkpoint.settle(ending, isOver)
    },
  })
  try {
    const state = (task.state = await graph(start))
    if (analysisOnly)
      outcome.report({ kind: 'ended', ending: { kind: 'answered' }, result: describeAnalysis(state) })
    // A task with a successor is left out here unless it is waiting. Without an ending nothing is
    // remembered.
    if (state.ending && (!hasSuccessor(state) || state.ending.kind === 'waiting')) await rememberTask(state)
    return state.tokenUsage
  } finally {
    // If the graph failed before any result, closed is still unset and the turn is closed here
    // from the last known state. Without a state there is nothing to close.
    if (task.state) await (closed ?? closeTurn(task, task.state))
    await checkpoint.stored
    // Joins the executions recorded in the state with the calls gathered since the last node. It
    // must come before the next line, which drops the state.
    task.calls = [...(task.state?.toolExecutions ?? []), ...task.calls]
    task.state = undefined
  }
}

/** Returns the tools of the user's own agent that don't exist now. */
const missingTools = ({ task, toolRegistry }: TaskRun): string[] =>
  (task.request.enabledTools ?? []).filter(
    (name) => !toolRegistry.getTool(TOOL_ALIASES_IN_AGENTS[name] ?? name) && !toolRegistry.getTool(name),
  )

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
      // Throws the signal's reason before the underlying registry is reached.
      task.signal.throwIfAborted()
      return tools.executeTool(name, args, context)
    },
  }
}

function describeAnalysis({ understanding, requirements }: AgentState): string {
  const lines = requirements.map(
    ({ priority, title, description }, index) => `${index + 1}. [${priority}] ${title} — ${description}`,
  )
  // With no requirements only the understanding remains, and with neither the result is an empty
  // string.
  return [understanding, ...lines].filter(Boolean).join('\n')
}
