import type { PlanStep, Requirement } from '../../../shared/agent/work'
import { textOf } from '../../models/request/messageContent'
import { NO_ACTION_NEEDED_TOOL } from '../../tools/registry/toolNames'
import { onlyAsks } from '../../../shared/goals/onlyAsks'
import { hasFailedGate, namesFault } from '../work/evidence'
import { isAdviceOnly } from '../finish/isAdviceOnly'
import { openTasksOf } from '../work/openTasks'
import { isComplete } from '../work/progress'
import { extractFinalContent } from '../task/state/dialog'
import type { AgentState, StateUpdate } from '../task/state/AgentState'
import { changeRequirement } from '../task/state/changeRequirement'
import { adviceOrder } from '../prompts/closingMessages'
import { hasRequirementLeft } from './routes'
import { convergenceOrder, failureReport, unfinishedOrder } from '../prompts/verifyMessages'

/** What the graph adds before a node runs or after it: decisions on plain data. */
type Update = StateUpdate

/** A task that was sent back without an open step would do nothing; it gets what it was told as a step. */
export function beforeExecute(state: AgentState): Update {
  const isSentBack = state.iterationCount > 0 && state.requirements.length === 0
  if (!isSentBack || state.plan.slice(state.currentStepIndex).some(isOpen)) return {}
  const lastOrder = state.messages.findLast((message) => message.role === 'user')
  const guidance = state.humanInterventionAction === 'guide' ? state.humanInterventionGuidance : ''
  const description = guidance || (lastOrder ? textOf(lastOrder) : '') || state.goal
  return {
    plan: [...state.plan, { description, status: 'pending' }],
    currentStepIndex: state.plan.length,
  }
}

/** What verify answers without looking, when the current requirement has nothing to be judged. */
export function skipVerify(state: AgentState): Update | undefined {
  if (state.requirements.length === 0) return undefined
  if (!hasRequirementLeft(state)) return {}
  const { requirementExecuted: ran, requirementVerified: accepted } = state
  // Execute passed over a requirement: the index already names the next one, which never ran.
  if (ran && accepted) return { requirementExecuted: false, requirementRetryCount: 0 }
  // A failed run that is to be tried again.
  if (!ran) return accepted ? undefined : {}
  if (!state.completedByLLM && !state.verifiedDone) return rejectUnfinished(state)
  if (onlyAsks(state.goal)) return acceptAnswer(state)
  const isLast = state.currentRequirementIndex === state.requirements.length - 1
  return isLast && isAdviceOnly(state) ? rejectUnfinished(state, adviceOrder) : undefined
}

/** No check may call done what the model itself has left open. */
function rejectUnfinished(state: AgentState, order = unfinishedOrder): Update {
  const { currentRequirementIndex: at } = state
  const left = openTasksOf(state.toolExecutions)
  const reason = `这个需求还没有做完：${extractFinalContent(state).slice(0, 500)}`
  return {
    messages: [{ role: 'user', content: order }],
    requirements: changeRequirement(state.requirements, at, { reason }),
    requirementExecuted: false,
    requirementVerified: false,
    requirementRetryCount: state.requirementRetryCount + 1,
    // Sent back, the model would only say the same again.
    needsHumanIntervention: left?.isRepeated === true || left?.needsUser === true,
  }
}

/** A question is done with its answer, and leaves nothing to look at. */
function acceptAnswer({ requirements, currentRequirementIndex: at }: AgentState): Update {
  return {
    requirements: changeRequirement(requirements, at, { status: 'done' }),
    currentRequirementIndex: at + 1,
    requirementExecuted: false,
    requirementVerified: true,
    requirementRetryCount: 0,
  }
}

export function afterVerify(state: AgentState, update: Update): Update {
  const { verificationReport: found = '', targetPriority: aim = '' } = update
  const report = found.includes(aim) ? found : [found, aim].filter(Boolean).join('\n\n')
  const hasPassed = update.overallStatus === 'deploy-ready' || update.overallStatus === 'deployed'
  const isCircling = state.consecutiveEvalNo >= state.maxConsecutiveEvalNo
  let order: string | undefined
  if (isCircling && !namesFault(found)) order = convergenceOrder(state.consecutiveEvalNo)
  else if (report && !hasPassed) order = failureReport(report)
  return {
    ...update,
    ...(order && { messages: [...(update.messages ?? []), { role: 'user', content: order }] }),
    ...(update.requirementVerified && { consecutiveEvalNo: 0, consecutiveEvalYes: 0 }),
  }
}

/** After the user has answered, the counters that led to the question start again. */
export const resetCounters = { consecutiveEvalNo: 0, consecutiveEvalYes: 0, requirementRetryCount: 0 }

/** A plain question whose answer stands is done, though nothing was changed for it. */
export function completeAnsweredQuestion(state: AgentState): Update | undefined {
  const isClosed = state.completedByLLM || state.toolExecutions.at(-1)?.name === NO_ACTION_NEEDED_TOOL
  if (!isClosed || !onlyAsks(state.goal)) return undefined
  return {
    status: 'completed',
    plan: state.plan.map((step) => (isOpen(step) ? { ...step, status: 'done' } : step)),
  }
}

/** What finalize counts: the plan as its requirements ended, and no full count for unfinished work. */
export function beforeFinalize(state: AgentState): Update {
  const plan = planAfterRequirements(state.plan, state.requirements)
  const { requirements } = state
  const isUnfinished =
    hasFailedGate(state.gateResults) || state.status === 'failed' || state.humanInterventionAction === 'abort'
  if (!isUnfinished || !isComplete({ requirements, plan })) return { plan }
  return { plan: lastFailed(plan), requirements: lastFailed(requirements) }
}

/** The plan holds one step for each step of a requirement, or one for a requirement without any. */
function planAfterRequirements(plan: PlanStep[], requirements: Requirement[]): PlanStep[] {
  const owners = requirements.flatMap((owner) =>
    Array.from({ length: owner.steps?.length || 1 }, () => owner),
  )
  return plan.map((step, index) => {
    const status = owners[index]?.status
    return status === 'done' || status === 'failed' ? { ...step, status } : step
  })
}

function lastFailed<Item extends { status: string }>(items: Item[]): Item[] {
  return items.map((item, index) => (index === items.length - 1 ? { ...item, status: 'failed' } : item))
}

function isOpen(step: PlanStep): boolean {
  return step.status !== 'done'
}
