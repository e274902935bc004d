import { isUnfolded } from '../parts/Fold'
import type { StepRow } from './StepRows'

/** A line that unfolds to the steps that it sums up. */
export interface StepsRow {
  kind: 'steps'
  key: string
  taskId: string
  steps: readonly StepRow[]
  isOpenAtFirst: boolean
}

/** Fewer are read faster than unfolded. */
const FEWEST_FOLDED = 4
const NEWEST_SHOWN = 3

/** Steps in a row that only lead to something, or one that matters by itself. */
export class Stretch {
  private readonly steps: StepRow[]
  private shown?: { isNewest: boolean; rows: (StepRow | StepsRow)[] }

  constructor(
    first: StepRow,
    private readonly isMinor: boolean,
  ) {
    this.steps = [first]
  }

  /** Answers whether it belongs here. */
  add(step: StepRow, isMinor: boolean): boolean {
    if (!this.isMinor || !isMinor) return false
    this.steps.push(step)
    this.shown = undefined
    return true
  }

  /** Forgets the steps from there on. Answers whether any are left. */
  cutBack(from: number): boolean {
    if (this.steps.at(-1)!.at < from) return true
    while ((this.steps.at(-1)?.at ?? -1) >= from) this.steps.pop()
    this.shown = undefined
    return this.steps.length > 0
  }

  /** The same rows for as long as nothing is new. Of what goes on, the newest steps stay in sight. */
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
    if (steps.length < FEWEST_FOLDED || shownFrom < 2) return [...steps]
    const { key, taskId } = steps[0]!
    const past = steps.slice(0, shownFrom)
    const isOpenAtFirst = past.some((step) => isUnfolded(step.key)) // the reader is at it
    return [
      { kind: 'steps', key: `${key}:steps`, taskId, steps: past, isOpenAtFirst },
      ...steps.slice(shownFrom),
    ]
  }
}
