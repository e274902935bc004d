import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import { checkpointKey, restoreCheckpoint } from '../task/checkpoint/checkpointRecord'
import { buildInitialState } from '../task/state/buildInitialState'
import type { AgentState } from '../task/state/AgentState'
import { answerDirectly, answerEmptyGoal } from './answerDirectly'
import { listSkills } from '../skills/listSkills'
import { runPipeline } from '../pipeline/runPipeline'
import type { Task } from '../task/Task'
import type { TaskRun } from '../task/TaskRun'
import { workspaceOf } from '../../workspace/folders/pathRules'
import { executionMode } from './executionMode'

/** Handles a goal in the mode of its request, and reports the outcome. Returns the token usage. */
export async function runGoal(run: TaskRun): Promise<TokenUsage> {
  const { task, assignment } = run
  const { request } = task
  const state = buildInitialState(run)
  const restored = restore(task)
  if (restored) {
    const allowedPaths = [...new Set([...state.allowedPaths, ...(restored.allowedPaths ?? [])])]
    return runPipeline(run, { ...state, ...restored, allowedPaths })
  }
  switch (executionMode(request)) {
    case 'empty':
      return (await answerEmptyGoal(run, state)) ?? noUsage
    case 'ask':
      return (await answerDirectly(run, state)) ?? noUsage
    case 'analysis':
      return runPipeline(run, { ...state, startNode: 'analyze' })
    case 'pipeline':
      task.stream.emitStatus('planning', '🤖 AI 正在执行任务...')
      return runPipeline(run, {
        ...state,
        skillGuide: assignment?.skillGuide ?? (await listSkills(workspaceOf(run), request.context)),
        ...(request.mode === 'plan' && {
          startNode: 'analyze',
          planApproved: request.context.approvesPlans ?? false,
        }),
      })
  }
}

function restore({ request, checkpoint }: Task): Partial<AgentState> | undefined {
  const { checkpoint: record, reply } = request.context
  if (!record) return undefined
  const restored = restoreCheckpoint(record, reply)
  if (restored) checkpoint.replaces = checkpointKey(record)
  else checkpoint.clear(checkpointKey(record))
  return restored
}
