import type { PlanStep, Requirement } from '../../../shared/agent/work'
import { messageOf } from '../../../shared/result'
import type { LLMMessage } from '../../models/request/types'
import type { AgentNode, NodeContext } from '../task/nodes'
import { reportErrorToUser } from '../task/questions/questions'
import type { AgentState, StateUpdate } from '../task/state/AgentState'
import { changeRequirement } from '../task/state/changeRequirement'
import type { StreamingManager } from '../task/stream/StreamingManager'
import { runLoop } from './runLoop'

/** Works on the next requirement that is open, and leaves it to be judged. */
export const executeRequirement: AgentNode = async (state, context) => {
  const { requirements } = state
  const at = requirements.findIndex(
    ({ status }, index) => index >= state.currentRequirementIndex && status !== 'done',
  )
  const requirement = requirements[at]
  const iterationCount = state.iterationCount + 1
  if (!requirement) {
    const end = requirements.length
    return { isComplete: true, currentStepIndex: end, currentRequirementIndex: end, iterationCount }
  }
  const unmet = requirement.dependencies.filter((other) => requirements[other]?.status !== 'done')
  if (unmet.length > 0) {
    context.stream.emitOperation(`⚠️ 需求 "${requirement.title}" 因依赖未满足而跳过`)
    const names = unmet.map((other) => requirements[other]?.title ?? `索引 ${other}`)
    const reason = `依赖的需求未完成（${names.join(', ')}）`
    return { ...passOver(requirements, at, reason), iterationCount }
  }
  return { ...(await carryOut(state, at, requirement, context)), iterationCount, isComplete: false }
}

async function carryOut(
  state: AgentState,
  at: number,
  requirement: Requirement,
  context: NodeContext,
): Promise<StateUpdate> {
  const { stream } = context
  const requirements = changeRequirement(state.requirements, at, { status: 'running' })
  const place = `${at + 1}/${requirements.length}`
  const plan = stepsOf(requirement)
  // Whoever sent it back has said why.
  const orders = state.requirementRetryCount > 0 ? [] : orderFor(requirement, place, state.goal)
  stream.emitStatus('executing', `📋 执行需求 ${place}：${requirement.title}`)
  if (orders.length > 0) announce(requirement, place, stream)
  const task = { ...state, requirements, currentRequirementIndex: at }
  const { loop, made } = await runLoop(task, { plan, orders }, context)
  if (loop.failure) return { ...made, ...(await askHowToGoOn(state, at, messageOf(loop.failure), context)) }
  stream.emitStatus('executing', `📌 需求 ${at + 1} 执行完毕，等待验证器验收`)
  return {
    ...made,
    requirements,
    currentRequirementIndex: at,
    requirementExecuted: true,
    requirementVerified: false,
    // What was said of an earlier one doesn't hold for it.
    verifiedDone: made.verifiedDone === true,
  }
}

/** Lets the user decide about a requirement whose run broke off. */
async function askHowToGoOn(
  { requirements }: AgentState,
  at: number,
  reason: string,
  { stream, decisionMgr }: NodeContext,
): Promise<StateUpdate> {
  stream.emitOperation(`❌ 需求 ${at + 1} 执行异常：${reason}`)
  const title = requirements[at]?.title ?? ''
  const answer = await reportErrorToUser(decisionMgr, reason, [], `需求「${title}」`, {})
  if (answer.action === 'skip') return passOver(requirements, at, reason)
  if (answer.action === 'abort')
    return {
      requirements: changeRequirement(requirements, at, { status: 'failed', reason }),
      humanInterventionAction: 'abort',
    }
  return {
    requirements: changeRequirement(requirements, at, { status: 'pending' }),
    currentRequirementIndex: at,
    requirementExecuted: false,
    requirementVerified: false,
    requirementRetryCount: 0,
    ...(answer.action === 'modify' && {
      humanInterventionAction: 'guide',
      humanInterventionGuidance: answer.choiceText,
    }),
  }
}

/** Both flags together say that there is nothing to be judged. */
function passOver(requirements: Requirement[], at: number, reason: string): StateUpdate {
  return {
    requirements: changeRequirement(requirements, at, { status: 'failed', reason }),
    currentRequirementIndex: at + 1,
    requirementExecuted: true,
    requirementVerified: true,
  }
}

function stepsOf({ steps = [], priority, title, description }: Requirement): PlanStep[] {
  if (steps.length === 0)
    return [{ description: `[${priority}] ${title}：${description}`, status: 'running' }]
  return steps.map(({ action, verification, targetFiles }) => ({
    description: action,
    status: 'pending',
    actions: [action],
    verification,
    targetFiles,
  }))
}

/** The goal speaks of all requirements, and the last one has just been reported. */
function orderFor(requirement: Requirement, place: string, goal: string): LLMMessage[] {
  const { title, description, steps = [] } = requirement
  if (description === goal && steps.length === 0) return []
  const lines = [
    `【当前需求 ${place}】${title}`,
    description,
    ...stepLines(steps),
    place === '1/1' ? '' : '只做这一个需求，其余的会依次进行。',
  ]
  return [{ role: 'user', content: lines.filter(Boolean).join('\n') }]
}

function announce({ title, steps = [] }: Requirement, place: string, stream: StreamingManager): void {
  if (place === '1/1' && steps.length === 0) return
  stream.emitStream(`\n## 📋 需求 ${place}：${title}\n\n${stepLines(steps).join('\n')}\n\n`, 'execute')
}

function stepLines(steps: NonNullable<Requirement['steps']>): string[] {
  return steps.map(
    ({ action, verification }, at) =>
      `${at + 1}. ${action}${verification ? `（验收：${verification}）` : ''}`,
  )
}
