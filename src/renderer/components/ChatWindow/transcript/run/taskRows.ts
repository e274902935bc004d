import type { AgentStep, DecisionPrompt } from '../../../../../shared/agent/events'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import { isOver, type AgentTask, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { causeOf, isToldAtEnd, lastSaid } from './outcome'

/** One row of a task. Only running texts are read from the task store by the row itself. */
export type TaskRow = { key: string } & (
  | { kind: 'text' | 'thinking'; taskId: string; at: number }
  | { kind: 'result'; text: string }
  | { kind: 'note'; text: string }
  | {
      kind: 'tool'
      taskId: string
      at: number
      call: AgentStep
      result?: AgentStep
      changes: readonly TaskFileChange[]
    }
  | { kind: 'prompt'; taskId: string; prompt: DecisionPrompt }
  | { kind: 'approval'; taskId: string; approval: PendingToolApproval }
  | { kind: 'end'; taskId: string; isLast: boolean }
)

/** What a task did and said, and its foot. */
export const taskRows = (task: AgentTask, isLast: boolean): TaskRow[] => [
  ...knownRows(task),
  { kind: 'end', key: `${task.id}:end`, taskId: task.id, isLast },
]

/** Tasks that have ended stay as they are, and so do their rows. */
const known = new WeakMap<AgentTask, TaskRow[]>()

function knownRows(task: AgentTask): TaskRow[] {
  const rows = known.get(task) ?? rowsOfTask(task)
  if (isOver(task)) known.set(task, rows)
  return rows
}

function rowsOfTask(task: AgentTask): TaskRow[] {
  const { id: taskId, prompts = [], approvals = [] } = task
  const unsaid = unsaidResult(task)
  return [
    ...stepRows(task),
    ...(unsaid ? [{ kind: 'result' as const, key: `${taskId}:result`, text: unsaid }] : []),
    ...approvals
      .filter(({ isDestructive }) => isDestructive)
      .map((approval): TaskRow => ({
        kind: 'approval',
        key: approval.approvalId,
        taskId,
        approval,
      })),
    ...prompts.map((prompt): TaskRow => ({ kind: 'prompt', key: prompt.promptId, taskId, prompt })),
  ]
}

const NO_CHANGES: readonly TaskFileChange[] = []
/** The same lists as long as no file changes, so that their rows need not be drawn anew with each step. */
const grouped = new WeakMap<readonly TaskFileChange[], Map<string, TaskFileChange[]>>()

function changesByCall(changes: readonly TaskFileChange[]): Map<string, TaskFileChange[]> {
  const known = grouped.get(changes)
  if (known) return known
  const groups = new Map<string, TaskFileChange[]>()
  for (const change of changes) {
    const group = groups.get(change.toolCallId)
    if (group) group.push(change)
    else groups.set(change.toolCallId, [change])
  }
  grouped.set(changes, groups)
  return groups
}

function stepRows(task: AgentTask): TaskRow[] {
  const { id: taskId, steps, fileChanges = NO_CHANGES } = task
  const ofType = (type: string) =>
    new Map(steps.filter((step) => step.type === type).map((step) => [step.id, step]))
  const calls = ofType('tool_call')
  const results = ofType('tool_result')
  const changes = changesByCall(fileChanges)
  let said = ''
  let told = ''
  return steps.flatMap((step, at): TaskRow[] => {
    const { id, type, content, metadata } = step
    const key = `${taskId}:${at}`
    if (type === 'tool_call') said = told = ''
    // A call that could not even be read has a result alone.
    if (type === 'tool_call' || (type === 'tool_result' && !calls.has(id)))
      return [
        {
          kind: 'tool',
          key,
          taskId,
          at,
          call: step,
          result: results.get(id),
          changes: changes.get(id) ?? NO_CHANGES,
        },
      ]
    if (type === 'tool_result') return []
    if (!metadata.streamGroupId || metadata.isOperation) {
      const text = content.trim()
      if (isPast(step, task, at) || isToldAtEnd(step, task) || text === told) return []
      told = text
      return [{ kind: 'note', key, text }]
    }
    const isThinking = metadata.streamGroupId.startsWith('graph-thinking')
    // A model that was sent back may only say the same once more, and so does the program then.
    if (!isThinking && content.trim() && content.trim() === said) return []
    if (!isThinking) said = content.trim()
    return [{ kind: isThinking ? 'thinking' : 'text', key, taskId, at }]
  })
}

/** Trouble, and what the program has done to the user's files by itself. */
const staysTrue = /^(?:❌|⛔|⚠|🏁|📌|📦|🔖|🧹 已)/u
/** That the program has corrected the model is between the two. */
const isCorrection = /已注入|你只输出|请据此继续|请让模型/

const isForUser = (line: string) => staysTrue.test(line) && !isCorrection.test(line)

/** The status tells what the agent is about; how far a tool has come matters only while it runs. */
function isPast({ content, metadata }: AgentStep, task: AgentTask, at: number): boolean {
  if (!metadata.isOperation) return false
  if (metadata.toolName === undefined) return !isForUser(content)
  return isOver(task) || at < task.steps.length - 1
}

/** A result begins as a rule with the last text that the agent has said. Why a task isn't done follows it, or what it leaves. */
function unsaidResult(task: AgentTask): string | undefined {
  const { status, error, result = '', steps } = task
  if (!result.trim() || error || (status !== 'completed' && status !== 'error')) return undefined
  if (steps.at(-1)?.content.trim() === result.trim()) return undefined
  const said = lastSaid(task)
  if (!said || !(result.includes(said) || said.includes(result.trim()))) return result
  if (status === 'error') return result.replace(said, '').replace(causeOf(task), '').trim()
  const warnings = result
    .split(said)
    .at(-1)
    ?.split('\n\n')
    .filter((part) => /^(?:⚠|🧹)/u.test(part))
  return result.includes(said) ? warnings?.join('\n\n') : undefined
}
