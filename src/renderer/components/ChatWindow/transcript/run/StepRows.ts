import type { AgentStep, RolePart } from '../../../../../shared/agent/events'
import { isOver, type AgentTask, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { toolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import { Stretch, type StepsRow } from './Stretch'
import { toldAs } from './toldAs'

/** A row that stands for one step of a task. Running texts are read from the task store by the row itself. */
export type StepRow = { key: string; taskId: string; at: number; isWithin?: boolean } & (
  | { kind: 'text' | 'thinking' | 'requirements' }
  | { kind: 'note'; text: string }
  | { kind: 'role'; role: RolePart; files: readonly string[] }
  | { kind: 'tool'; call: AgentStep; result?: AgentStep; changes: readonly TaskFileChange[] }
)

const NO_CHANGES: TaskFileChange[] = []

/** The rows of one task's steps. With each event only those are made anew that it can have touched. */
export class StepRows {
  private task?: AgentTask
  private readonly stretches: Stretch[] = []
  private readonly callAt = new Map<string, number>()
  private readonly results = new Map<string, AgentStep>()
  /** Where the parts of a team's roles begin, by their groups. */
  private readonly roleAt = new Map<string, number>()
  private readonly changesOf = new Map<string, TaskFileChange[]>()
  private readonly rounds = new Set<string>()

  /** In how many rounds the model has thought or said something. */
  get roundCount(): number {
    return this.rounds.size
  }

  get rows(): (StepRow | StepsRow)[] {
    const newest = this.task && !isOver(this.task) ? this.stretches.at(-1) : undefined
    return this.stretches.flatMap((stretch) => stretch.rows(stretch === newest))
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
    const isSame = this.task && isOver(task) === isOver(this.task) // the end tells some of it again
    const first = isSame ? firstDifference(before, steps) : 0
    let from = first < steps.length ? Math.min(first, Math.max(0, before.length - 1)) : first // no longer the newest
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
    while (this.stretches.at(-1)?.cutBack(from) === false) this.stretches.pop()
  }

  private add(task: AgentTask, at: number): void {
    const row = this.rowOf(task, at)
    if (!row) return
    const isMinor = isOnlyOnTheWay(row, !isOver(task))
    if (!this.stretches.at(-1)?.add(row, isMinor)) this.stretches.push(new Stretch(row, isMinor))
  }

  private rowOf(task: AgentTask, at: number): StepRow | undefined {
    const step = task.steps[at]!
    const { id, type, metadata } = step
    const place = { key: `${task.id}:${at}`, taskId: task.id, at }
    // A call that could not even be read has a result alone.
    if (type === 'tool_call' || (type === 'tool_result' && !this.callAt.has(id)))
      return {
        ...place,
        kind: 'tool',
        call: step,
        result: this.results.get(id),
        changes: this.changesOf.get(id) ?? NO_CHANGES,
      }
    if (type === 'tool_result' || metadata.role?.end) return undefined
    if (metadata.role) return { ...place, kind: 'role', ...this.partFrom(task, at, metadata.role) }
    if (!metadata.isOperation) this.rounds.add(metadata.streamGroupId?.replace('thinking', 'thought') ?? id)
    const told = toldAs(task, at)
    return told && { ...place, ...told }
  }

  /** How a role's part has ended, as far as it has, and the files that it has changed. */
  private partFrom({ steps }: AgentTask, at: number, begun: RolePart) {
    const isEnd = ({ metadata: { role } }: AgentStep) => role?.group === begun.group && role.end !== undefined
    const end = steps.findIndex((step, place) => place > at && isEnd(step))
    if (end < 0) return { role: begun, files: [] }
    const changes = steps
      .slice(at, end)
      .flatMap(({ id, type }) => (type === 'tool_call' ? (this.changesOf.get(id) ?? []) : []))
    return { role: steps[end]!.metadata.role!, files: [...new Set(changes.map(({ filePath }) => filePath))] }
  }
}

/** What was thought, calls that went well and have changed nothing, and whatever only reads. */
function isOnlyOnTheWay(row: StepRow, isRunning: boolean): boolean {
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
