/*
 * Chooses how a request is carried out: resumed from a checkpoint, answered directly, or run
 * through the pipeline. The checkpoint is tried first, so a resumed task is neither sorted by
 * wayOf nor classified again. Otherwise wayOf settles the simple cases, and the rest go through
 * classification, which can still turn the request into a direct answer. Pipeline runs begin from
 * a state made by startOf, with `startNode` telling where to enter.
 */
import type { AgentStep } from '../../../shared/agent/events'
import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import { checkpointKey, restoreCheckpoint } from '../task/checkpointRecord'
import { clearCheckpoint } from '../task/runningTasks'
import type { ClassificationResult } from '../classify/classification'
import { buildInitialState } from '../task/initial'
import type { AgentState } from '../task/state'
import { answerDirectly, answerEmptyGoal } from './ask'
import { agentModeClassification, classifyAloud, continuedGoal } from './classify'
import { withEarlierDocument } from './earlierDocument'
import { runPipeline } from './pipeline'
import type { TaskRun } from './TaskRun'
import { wayOf } from './way'

interface Outcome {
  steps: AgentStep[]
  tokenUsage: TokenUsage
}

/** Does what was asked for, in the way that the request and its goal call for, and tells the end. */
export async function carryOut(run: TaskRun): Promise<Outcome> {
  const { task, goal, options } = run
  const metadata = options.metadata ?? {}
  task.stream.tracker.begin('prepare')
  const restored = restore(run)
  // The order of the spreads matters: restored fields replace the fresh ones, and `startNode`
  // comes last so that the checkpoint can't override it.
  if (restored) return runPipeline(run, { ...startOf(run), ...restored, startNode: 'execute' })

  const way = wayOf(goal, metadata)
  if (way === 'empty') return answered(await answerEmptyGoal(run))
  if (way === 'ask') return answered(await answerDirectly(run))
  if (way === 'graph') {
    task.stream.emitStatus('planning', '🤖 AI 正在执行任务...')
    return runPipeline(run, { ...startOf(run), startNode: metadata.mode === 'plan' ? 'analyze' : '' })
  }
  const classification = await classifyAloud(run)
  const analysisOnly = metadata._debugMode === 'analysis-only'
  // An analysis-only run goes on to the pipeline even for a question, since a direct answer would
  // skip the analysis.
  if (classification.category === 'qa' && !analysisOnly) return answered(await answerDirectly(run))
  // The continued goal goes into a copy of the run; the original `run`, with the goal as it was
  // given, is what the later calls receive.
  const start = startOf({ ...run, goal: continuedGoal(run, classification) }, classification)
  const state = await withEarlierDocument(run, classification, start)
  return runPipeline(run, { ...state, startNode: analysisOnly ? 'analyze' : '' })
}

/**
 * A checkpoint that can't be restored is cleared, and the task then starts afresh.
 */
function restore({ checkpoint, options }: TaskRun): Partial<AgentState> | undefined {
  if (!checkpoint) return undefined
  const restored = restoreCheckpoint(checkpoint)
  // Without a conversation the task goes on under a key of its own, and nobody would clear the old one.
  if (!restored || !options.conversationId)
    clearCheckpoint(checkpointKey(checkpoint) || (options.conversationId ?? ''))
  return restored
}

function startOf(
  { task, goal, options, llmProvider }: TaskRun,
  classification: ClassificationResult = agentModeClassification,
): AgentState {
  const config = { modelId: llmProvider.config.model }
  // `taskId` and `config` follow the options so that they replace fields of the same name.
  return buildInitialState(goal, { ...options, taskId: task.taskId, config }, classification)
}

function answered(tokenUsage: TokenUsage = noUsage): Outcome {
  return { steps: [], tokenUsage }
}
