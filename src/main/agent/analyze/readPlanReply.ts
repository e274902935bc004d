import type { Requirement } from '../../../shared/agent/work'
import { isRecord } from '../../../shared/record'
import { smartJsonParse } from '../answers/json'
import { shownSteps } from './buildPlanFromRequirements'
import { readChanged } from './readAnalysis'

/** What the user means by a remark about the plan. */
export interface PlanReply {
  /** The answer to the user's question; empty if there was none. */
  answer: string
  /** The plan that the user wants now; the same array if nothing has changed. */
  requirements: Requirement[]
  /** Whether the user agrees to begin. */
  mayBegin: boolean
}

/** Reads the model's reply. If it isn't JSON, the text answers the user, and the plan stays as it is. */
export function readPlanReply(reply: string, requirements: Requirement[]): PlanReply {
  const parsed = smartJsonParse(reply)
  if (!parsed.success || !isRecord(parsed.data))
    return { answer: reply.trim(), requirements, mayBegin: false }
  const { answer, plan, begin } = parsed.data
  return {
    answer: typeof answer === 'string' ? answer.trim() : '',
    requirements: Array.isArray(plan) ? changedPlan(requirements, plan) : requirements,
    mayBegin: begin === true,
  }
}

/** A part of the plan that the user wants. */
interface Part {
  /** Its position in the former plan, if it was there. */
  at: number
  /** The new text of a part that was changed or added. */
  change?: unknown
}

/** Unchanged parts are given by their numbers. Those that were changed still have theirs. */
function readPart(entry: unknown): Part {
  if (/^\d+$/.test(String(entry))) return { at: Number(entry) - 1 }
  return { at: isRecord(entry) ? Number(entry.number) - 1 : -1, change: entry }
}

function changedPlan(requirements: Requirement[], entries: unknown[]): Requirement[] {
  const parts = entries.map(readPart)
  const steps = shownSteps(requirements)
  const count = steps.length || requirements.length
  const isSame = parts.length === count && parts.every(({ at, change }, index) => at === index && !change)
  if (isSame) return requirements
  if (steps.length > 0 && parts.length > 0) {
    const changed = parts.flatMap(({ at, change }) => (change ? readChanged.step(change) : (steps[at] ?? [])))
    return requirements.map((only) => ({ ...only, steps: changed }))
  }
  const found = parts.flatMap(({ at, change }) => {
    const kept = requirements[at]
    const requirement = change ? withChange(kept, readChanged.requirement(change)) : kept
    return requirement ? { at, requirement } : []
  })
  const order = found.map(({ at }) => at)
  return found.map(({ requirement }, at) => inOrder(requirement, order.slice(0, at)))
}

function withChange(kept?: Requirement, change?: Requirement): Requirement | undefined {
  if (!kept || !change) return change
  const { priority, dependencies } = kept
  return { ...change, priority, dependencies }
}

/** Returns a requirement at its new place. `before` are the former positions of those that now come before it. */
export const inOrder = (requirement: Requirement, before: number[]): Requirement => ({
  ...requirement,
  dependencies: requirement.dependencies.map((each) => before.indexOf(each)).filter((at) => at >= 0),
})
