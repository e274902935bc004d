import type { TaskWork } from '../task/TaskOutcome'
import { noUsage } from '../../../shared/agent/usage'
import { checkpointKey, restoreCheckpoint } from '../task/checkpoint/checkpointRecord'
import { buildInitialState } from '../task/state/buildInitialState'
import type { AgentConfig, AgentState } from '../task/state/AgentState'
import { answerDirectly, answerEmptyGoal } from './answerDirectly'
import { listSkills } from '../skills/listSkills'
import { runPipeline } from '../pipeline/runPipeline'
import type { TaskRun } from '../task/TaskRun'
import { workspaceOf } from '../../workspace/folders/pathRules'
import { executionMode } from './executionMode'

/** Answers a goal in the way that its request calls for, and reports the outcome. */
export async function runGoal(given: TaskRun): Promise<TaskWork> {
  const restored = restore(given)
  if (restored) {
    const state = initialState(given)
    const allowedPaths = [...new Set([...state.allowedPaths, ...(restored.allowedPaths ?? [])])]
    return runPipeline(given, { ...state, ...restored, allowedPaths })
  }
  const run = { ...given, checkpoint: undefined }
  const { task, goal, options } = run
  const metadata = options.metadata ?? {}
  switch (executionMode(goal, metadata)) {
    case 'empty':
      return answered(await answerEmptyGoal(run, initialState(run)))
    case 'ask':
      return answered(await answerDirectly(run, initialState(run)))
    case 'analysis':
      return runPipeline(run, { ...initialState(run), startNode: 'analyze' })
    case 'pipeline':
      task.stream.emitStatus('planning', '🤖 AI 正在执行任务...')
      return runPipeline(run, {
        ...initialState(run, options.assignment?.skillGuide ?? (await listSkills(workspaceOf(options)))),
        ...(metadata.mode === 'plan' && plansFirst(run)),
      })
  }
}

const plansFirst = ({ options }: TaskRun): Partial<AgentState> => ({
  startNode: 'analyze',
  planApproved: options.metadata?.approvesPlans ?? false,
})

function restore({ task, checkpoint, reply }: TaskRun): Partial<AgentState> | undefined {
  if (!checkpoint) return undefined
  const restored = restoreCheckpoint(checkpoint, reply)
  if (restored) task.checkpoint.replaces = checkpointKey(checkpoint)
  else task.checkpoint.clear(checkpointKey(checkpoint))
  return restored
}

function initialState({ task, goal, options, llmProvider }: TaskRun, skillGuide?: string): AgentState {
  const { autoApproveTools = true, ...settings } = options.metadata?.agentSettings ?? {}
  const config: Partial<AgentConfig> = {
    modelId: llmProvider.config.model,
    ...settings,
    autoApproveLevel: autoApproveTools ? 'high' : 'low',
  }
  return buildInitialState(goal, { ...options, taskId: task.taskId, config, skillGuide })
}

function answered(tokenUsage = noUsage): TaskWork {
  return { steps: [], tokenUsage }
}
