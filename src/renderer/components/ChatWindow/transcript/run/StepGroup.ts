import { isUnfolded } from '../parts/Fold'
import type { StepRow } from './StepRows'

/** A line that stands for several steps, and expands to them. */
export interface StepsRow {
  kind: 'steps'
  key: string
  taskId: string
  steps: readonly StepRow[]
  isOpenAtFirst: boolean
}

/** Fewer steps are shown individually. */
const MIN_FOLDED = 4
const NEWEST_SHOWN = 3

/** Consecutive minor steps, or a single important one. */
export class StepGroup {
  private readonly steps: StepRow[]
  private shown?: { isNewest: boolean; rows: (StepRow | StepsRow)[] }

  constructor(
    first: StepRow,
    private readonly isMinor: boolean,
  ) {
    this.steps = [first]
  }

  /** Adds a step if it belongs to this group. Returns whether it does. */
  add(step: StepRow, isMinor: boolean): boolean {
    if (!this.isMinor || !isMinor) return false
    this.steps.push(step)
    this.shown = undefined
    return true
  }

  /** Removes the steps from an index on. Returns whether any are left. */
  cutBack(from: number): boolean {
    if (this.steps.at(-1)!.at < from) return true
    while ((this.steps.at(-1)?.at ?? -1) >= from) this.steps.pop()
    this.shown = undefined
    return this.steps.length > 0
  }

  /**
   * Returns the rows. The array stays the same while nothing changes. In a running task, the newest steps are always
   * shown.
   */
  rows(isNewest: boolean): (StepRow | StepsRow)[] {
    if (this.shown?.isNewest !== isNewest) this.shown = { isNewest, rows: this.makeRows(isNewest) }
    return this.shown.rows
  }

  private makeRows(isNewest: boolean): (StepRow | StepsRow)[] {
    const { steps } = this
    const firstRunning = steps.findIndex((step) => step.kind === 'tool' && !step.result)
    const shownFrom = Math.min(
      isNewest ? steps.length - NEWEST_SHOWN : steps.length,
      firstRunning < 0 ? steps.length : firstRunning,
    )
    if (steps.length < MIN_FOLDED || shownFrom < 2) return [...steps]
    const { key, taskId } = steps[0]!
    const past = steps.slice(0, shownFrom)
    const isOpenAtFirst = past.some((step) => isUnfolded(step.key)) // the reader has expanded one of the steps
    return [
      { kind: 'steps', key: `${key}:steps`, taskId, steps: past, isOpenAtFirst },
      ...steps.slice(shownFrom),
    ]
  }
}
