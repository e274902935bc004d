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

/** Applies the list of a reply, in which a number stands for an unchanged part of the plan. */
function changedPlan(requirements: Requirement[], entries: unknown[]): Requirement[] {
  const steps = shownSteps(requirements)
  const count = steps.length || requirements.length
  if (entries.length === 0) return []
  if (entries.length === count && entries.every((entry, at) => numberOf(entry) === at)) return requirements
  if (steps.length > 0)
    return requirements.map((only) => ({
      ...only,
      steps: entries.flatMap((entry) => steps[numberOf(entry)] ?? readChanged.step(entry)),
    }))
  const parts = entries.flatMap((entry) => {
    const at = numberOf(entry)
    const found = requirements[at] ?? readChanged.requirement(entry)
    return found ? { at, requirement: found } : []
  })
  const order = parts.map(({ at }) => at)
  return parts.map(({ requirement }, at) => inOrder(requirement, order.slice(0, at)))
}

/** Returns the position of an unchanged part in the former plan, or -1 for a new or changed one. */
const numberOf = (entry: unknown): number => (/^\d+$/.test(String(entry)) ? Number(entry) - 1 : -1)

/** Returns a requirement at its new place. `before` are the former positions of those that now come before it. */
export const inOrder = (requirement: Requirement, before: number[]): Requirement => ({
  ...requirement,
  dependencies: requirement.dependencies.map((each) => before.indexOf(each)).filter((at) => at >= 0),
})
