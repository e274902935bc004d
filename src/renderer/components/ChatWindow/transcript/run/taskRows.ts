/*
 * Builds the list of rows for a task: the header, its steps, then results, approvals, prompts and
 * the end. Step rows come from a StepRows object kept for each task, while the rows around them
 * are created anew on each call.
 */
import type { DecisionPrompt } from '../../../../../shared/agent/events'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import { isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { unshownResult } from '../../../../stores/tasks/outcome'
import { StepRows, type StepRow } from './StepRows'
import type { StepsRow } from './StepGroup'

/** A row of the transcript that belongs to a task. */
export type TaskRow =
  | StepRow
  | StepsRow
  | ({ key: string; taskId: string } & (
      | { kind: 'run'; rounds: number }
      | { kind: 'result'; text: string }
      | { kind: 'prompt'; prompt: DecisionPrompt }
      | { kind: 'approval'; approval: PendingToolApproval }
      | { kind: 'end'; isLast: boolean }
    ))

/** Returns a function that creates the rows of tasks. It caches them, because each event changes only a few. */
export function createTaskRows(): (task: AgentTask, isLast: boolean) => TaskRow[] {
  // Belongs to the returned function, so callers must keep that function to profit from the cache.
  const known = new Map<string, StepRows>()
  return (task, isLast) => {
    const { id: taskId, prompts = [], approvals = [] } = task
    const steps = known.get(taskId) ?? new StepRows()
    known.set(taskId, steps)
    // Must run before roundCount and rows are read, since it brings them up to date with the task.
    steps.follow(task)
    // False while the task is running, which leaves out the result row.
    const result = isOver(task) && unshownResult(task)
    const summary = task.summary && `### 任务总结\n\n${task.summary}`
    // The key of the header must keep its form, because useUnfoldedRows looks up the fold under
    // it.
    return [
      { kind: 'run', key: `${taskId}:run`, taskId, rounds: steps.roundCount },
      ...steps.rows,
      ...(result ? [{ kind: 'result' as const, key: `${taskId}:result`, taskId, text: result }] : []),
      ...(summary ? [{ kind: 'result' as const, key: `${taskId}:summary`, taskId, text: summary }] : []),
      ...approvals.map((approval): TaskRow => ({
        kind: 'approval',
        key: approval.approvalId,
        taskId,
        approval,
      })),
      ...prompts.map((prompt): TaskRow => ({ kind: 'prompt', key: prompt.promptId, taskId, prompt })),
      { kind: 'end', key: `${taskId}:end`, taskId, isLast },
    ]
  }
}
