import { priorityNames } from '../../../shared/agent/priorityNames'
import { addUsage, noUsage } from '../../../shared/agent/usage'
import type { PlanStep, Requirement } from '../../../shared/agent/work'
import { onlyAsks } from '../../../shared/goals/onlyAsks'
import { goalMemory, goalOf } from '../memory/GoalMemory'
import type { AgentNode, NodeContext } from '../task/nodes'
import type { AgentState } from '../task/state/AgentState'
import { assessRisk } from '../toolset/assessRisk'
import { analyzeRequirements } from './analyzeRequirements'
import { approvePlan } from './approvePlan'
import { buildPlanFromRequirements } from './buildPlanFromRequirements'
import { type Analysis, wholeGoal } from './readAnalysis'

const complexFrom = 3
const longGoal = 50

/** Turns a goal into requirements and a plan. */
export const nodeAnalyze: AgentNode = async (state, context) => {
  context.stream.emitStatus('clarifying', '🤔 让我想想你需要什么...')
  const update = isSimple(state) ? leaveWhole(state) : await cutUp(state, context)
  await rememberGoal(state, update.plan)
  const labels = update.plan.map((_, at) => `step_${at + 1}`)
  return {
    ...update,
    currentStepIndex: 0,
    status: 'planning',
    riskLevel: assessRisk(labels),
    planApproved: true,
  }
}

function leaveWhole({ goal }: AgentState) {
  const plan: PlanStep[] = [{ description: goal, status: 'pending' }]
  return { requirements: [wholeGoal(goal)], plan }
}

async function cutUp(state: AgentState, context: NodeContext) {
  let tokenUsage = noUsage
  const analyze = async (wish = '') => {
    const analysis = await analyzeRequirements(state, context, wish)
    context.stream.accumulateTokenUsage(analysis.tokenUsage)
    tokenUsage = addUsage(tokenUsage, analysis.tokenUsage)
    return analysis
  }
  const found = await analyze()
  const { understanding, requirements } = state.planApproved
    ? found
    : await approvePlan(found, context.decisionMgr, analyze)
  context.stream.emitStream(describe({ understanding, requirements }), 'analyze')
  return { understanding, requirements, tokenUsage, plan: buildPlanFromRequirements(requirements) }
}

/** A question is answered, not planned. */
function isSimple({ goal, complexityLevel: level }: AgentState): boolean {
  if (onlyAsks(goal)) return true
  if (level >= 1 && level <= 5) return level < complexFrom
  return goal.length <= longGoal && !goal.includes('【接续前序任务】')
}

function describe({ understanding, requirements }: Analysis): string {
  const lines = requirements.map(describeRequirement)
  return `**理解你的意思**：${understanding}\n\n**需要做的事情**：\n${lines.join('\n')}\n`
}

function describeRequirement(requirement: Requirement, at: number): string {
  const { priority, title, description, dependencies } = requirement
  const after = dependencies.map((dependency) => dependency + 1).join(', ')
  const details = description === title ? '' : ` — ${description}`
  return `  ${at + 1}. [${priorityNames[priority]}] ${title}${details}${after && ` (依赖: ${after})`}`
}

async function rememberGoal(state: AgentState, plan: PlanStep[]): Promise<void> {
  await goalMemory
    .upsertActiveGoal({
      ...goalOf(state, plan),
      currentStepIndex: 0,
      progressSummary: `需求已拆解为 ${plan.length} 个步骤，等待执行`,
    })
    .catch((error: unknown) => console.warn('[GoalMemory] 记录目标失败:', error))
}
