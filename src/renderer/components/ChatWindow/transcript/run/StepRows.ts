import type { AgentStep, RolePart } from '../../../../../shared/agent/events'
import { isOver, type AgentTask, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { toolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import { StepGroup, type StepsRow } from './StepGroup'
import { stepDisplay } from './stepDisplay'

/** A row for one step of a task. A running text isn't part of the row: the component reads it from the task store. */
export type StepRow = { key: string; taskId: string; at: number; isWithin?: boolean } & (
  | { kind: 'text' | 'thinking' | 'requirements' }
  | { kind: 'note'; text: string }
  | { kind: 'role'; role: RolePart; files: readonly string[] }
  | { kind: 'tool'; call: AgentStep; result?: AgentStep; changes: readonly TaskFileChange[] }
)

const NO_CHANGES: TaskFileChange[] = []

/** Creates the rows of a task's steps. After each event, only the affected rows are created again. */
export class StepRows {
  private task?: AgentTask
  private readonly groups: StepGroup[] = []
  private readonly callAt = new Map<string, number>()
  private readonly results = new Map<string, AgentStep>()
  /** The index of each role's first step, by the role's group. */
  private readonly roleAt = new Map<string, number>()
  private readonly changesOf = new Map<string, TaskFileChange[]>()
  private readonly rounds = new Set<string>()

  /** The number of rounds in which the model has thought or written something. */
  get roundCount(): number {
    return this.rounds.size
  }

  get rows(): (StepRow | StepsRow)[] {
    const newest = this.task && !isOver(this.task) ? this.groups.at(-1) : undefined
    return this.groups.flatMap((group) => group.rows(group === newest))
  }

  follow(task: AgentTask): void {
    if (task === this.task) return
    const from = Math.min(this.firstChangedStep(task), this.firstStepWithNewFiles(task))
    this.task = task
    this.cutBack(from)
    for (let at = from; at < task.steps.length; at++) this.add(task, at)
  }

  private firstChangedStep(task: AgentTask): number {
    const { steps } = task
    const before = this.task?.steps ?? []
    // When the task ends, some steps are shown differently.
    const isSame = this.task && isOver(task) === isOver(this.task)
    const first = isSame ? firstDifference(before, steps) : 0
    // The previous last step may be shown differently now.
    let from = first < steps.length ? Math.min(first, Math.max(0, before.length - 1)) : first
    for (let at = from; at < steps.length; at++) {
      const step = steps[at]!
      const { role } = step.metadata
      if (role?.end) from = Math.min(from, this.roleAt.get(role.group) ?? from)
      else if (role) this.roleAt.set(role.group, at)
      if (step.type === 'tool_call') this.callAt.set(step.id, at)
      if (step.type !== 'tool_result') continue
      this.results.set(step.id, step)
      from = Math.min(from, this.callAt.get(step.id) ?? from)
    }
    return from
  }

  private firstStepWithNewFiles({ steps, fileChanges = NO_CHANGES }: AgentTask): number {
    const before = this.task?.fileChanges ?? NO_CHANGES
    let from = steps.length
    for (let at = firstDifference(before, fileChanges); at < fileChanges.length; at++) {
      const [old, change] = [before[at], fileChanges[at]!]
      if (change === old) continue
      const { toolCallId: id } = change
      const known = this.changesOf.get(id) ?? NO_CHANGES
      this.changesOf.set(id, old ? known.map((each) => (each === old ? change : each)) : [...known, change])
      from = Math.min(from, this.callAt.get(id) ?? from)
    }
    return from
  }

  private cutBack(from: number): void {
    while (this.groups.at(-1)?.cutBack(from) === false) this.groups.pop()
  }

  private add(task: AgentTask, at: number): void {
    const row = this.rowOf(task, at)
    if (!row) return
    const isMinor = isMinorStep(row, !isOver(task))
    if (!this.groups.at(-1)?.add(row, isMinor)) this.groups.push(new StepGroup(row, isMinor))
  }

  private rowOf(task: AgentTask, at: number): StepRow | undefined {
    const step = task.steps[at]!
    const { id, type, metadata } = step
    const place = { key: `${task.id}:${at}`, taskId: task.id, at }
    // A call that could not be parsed has only a result.
    if (type === 'tool_call' || (type === 'tool_result' && !this.callAt.has(id)))
      return {
        ...place,
        kind: 'tool',
        call: step,
        result: this.results.get(id),
        changes: this.changesOf.get(id) ?? NO_CHANGES,
      }
    if (type === 'tool_result' || metadata.role?.end) return undefined
    if (metadata.role) return { ...place, kind: 'role', ...this.roleState(task, at, metadata.role) }
    if (!metadata.isOperation) this.rounds.add(metadata.streamGroupId?.replace('thinking', 'thought') ?? id)
    const display = stepDisplay(task, at)
    return display && { ...place, ...display }
  }

  /** Returns the state of a role when it has ended, and the files that it has changed. */
  private roleState({ steps }: AgentTask, at: number, begun: RolePart) {
    const isEnd = ({ metadata: { role } }: AgentStep) => role?.group === begun.group && role.end !== undefined
    const end = steps.findIndex((step, place) => place > at && isEnd(step))
    if (end < 0) return { role: begun, files: [] }
    const changes = steps
      .slice(at, end)
      .flatMap(({ id, type }) => (type === 'tool_call' ? (this.changesOf.get(id) ?? []) : []))
    return { role: steps[end]!.metadata.role!, files: [...new Set(changes.map(({ filePath }) => filePath))] }
  }
}

/**
 * Returns whether a step is minor: a thought, a call that only reads, or a successful call that has changed nothing.
 */
function isMinorStep(row: StepRow, isRunning: boolean): boolean {
  if (row.kind !== 'tool') return row.kind === 'thinking'
  if (row.call.metadata.onlyReads) return true
  const status = toolCardStatus(row.result, isRunning)
  return row.changes.length === 0 && (status === 'success' || status === 'running')
}

function firstDifference(before: readonly unknown[], after: readonly unknown[]): number {
  let at = 0
  while (at < after.length && before[at] === after[at]) at++
  return at
}
