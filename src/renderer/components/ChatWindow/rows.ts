/*
 * Turns messages and tasks into the flat list of rows that the transcript shows. A message with a
 * known task becomes the rows of that task's steps, followed by its approvals, its prompts and an
 * end row; other messages become one row of text. Rows of ended tasks are cached by task object,
 * so an ended task must be replaced, not changed in place, for a change to show.
 */
import type { AgentStep, DecisionPrompt } from '../../../shared/agent/events'
import type { PendingToolApproval } from '../../../shared/agent/work'
import { isOver, type AgentTask, type TaskFileChange } from '../../stores/agentTasks'
import type { ChatMessage } from '../../stores/conversations'
import { taskIdOf } from './chatStore'

/** One row of the transcript. Only running texts are read from the task store by the row itself. */
export type Row = { key: string } & (
  | { kind: 'said'; text: string }
  | { kind: 'text' | 'thinking'; taskId: string; at: number }
  | { kind: 'answer'; text: string }
  | { kind: 'note'; text: string }
  | { kind: 'tool'; taskId: string; call: AgentStep; result?: AgentStep; change?: TaskFileChange }
  | { kind: 'prompt'; taskId: string; prompt: DecisionPrompt }
  | { kind: 'approval'; taskId: string; approval: PendingToolApproval }
  | { kind: 'end'; taskId: string; isLast: boolean }
)

export function rowsOf(messages: ChatMessage[], tasks: AgentTask[]): Row[] {
  const tasksById = new Map(tasks.map((task) => [task.id, task]))
  return messages.flatMap((message, at): Row[] => {
    // A message whose task isn't among the given ones falls back to its own text, and without text
    // it gets no row.
    const task = tasksById.get(taskIdOf(message) ?? '')
    if (task) {
      // The end row is built outside the cache, because isLast changes as soon as another message
      // follows.
      const isLast = at === messages.length - 1
      return [...taskRows(task), { kind: 'end', key: `${task.id}:end`, taskId: task.id, isLast }]
    }
    const kind = message.role === 'user' ? 'said' : 'answer'
    return message.content ? [{ kind, key: message.id, text: message.content }] : []
  })
}

/** Tasks that have ended stay as they are, and so do their rows. */
const known = new WeakMap<AgentTask, Row[]>()

function taskRows(task: AgentTask): Row[] {
  const rows = known.get(task) ?? rowsOfTask(task)
  // A running task isn't cached, so its rows are built anew on each call.
  if (isOver(task)) known.set(task, rows)
  return rows
}

function rowsOfTask(task: AgentTask): Row[] {
  const { id: taskId, steps, fileChanges = [], prompts = [], approvals = [] } = task
  // Results are collected up front, so that a call can carry the result that comes later in the
  // steps.
  const results = new Map(steps.filter(({ type }) => type === 'tool_result').map((step) => [step.id, step]))
  const changes = new Map(fileChanges.map((change) => [change.toolCallId, change]))
  const calls = new Set<string>()
  const rows = steps.flatMap((step, at): Row[] => {
    // The position counts hidden steps too. With a call at 0, its result at 1 and a text at 2, the
    // keys end in 0 and 2, and the text row's position still points into steps.
    const key = `${taskId}:${at}`
    const { type, content, metadata } = step
    if (type === 'tool_call') {
      // Calls are noted on the way, so a result is hidden only if its call came before it.
      calls.add(step.id)
      return [
        { kind: 'tool', key, taskId, call: step, result: results.get(step.id), change: changes.get(step.id) },
      ]
    }
    // A call that could not even be read has a result alone.
    if (type === 'tool_result')
      return calls.has(step.id) ? [] : [{ kind: 'tool', key, taskId, call: step, result: step }]
    // Operations and steps outside a stream become notes that hold their text. Streamed ones pass
    // on only their position.
    if (!metadata.streamGroupId || metadata.isOperation) return [{ kind: 'note', key, text: content.trim() }]
    const isThinking = metadata.streamGroupId.startsWith('graph-thinking')
    return [{ kind: isThinking ? 'thinking' : 'text', key, taskId, at }]
  })
  const unsaid = unsaidResult(task)
  return [
    ...rows,
    ...(unsaid ? [{ kind: 'answer' as const, key: `${taskId}:result`, text: unsaid }] : []),
    ...approvals.map((approval) => ({
      kind: 'approval' as const,
      key: approval.approvalId,
      taskId,
      approval,
    })),
    ...prompts.map((prompt) => ({ kind: 'prompt' as const, key: prompt.promptId, taskId, prompt })),
  ]
}

/** A result is as a rule the last text that the agent has said. */
function unsaidResult({ status, error, result = '', steps }: AgentTask): string | undefined {
  // A task without an error text can still have the status "error" and a result worth showing.
  // Running and cancelled tasks add none.
  if (!result.trim() || error || (status !== 'completed' && status !== 'error')) return undefined
  const said = steps
    .findLast(({ type, metadata }) => type === 'stream' && !metadata.isOperation)
    ?.content.trim()
  // The result is left out if either text contains the other. After "Tests pass. Done." the result
  // "Done." adds no row, but if nothing was said, it is shown.
  return said && (result.includes(said) || said.includes(result.trim())) ? undefined : result
}
