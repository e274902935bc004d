import { priorityNames } from '../../../shared/agent/priorityNames'
import { addUsage, noUsage } from '../../../shared/agent/usage'
import type { Requirement } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import type { AgentNode } from '../task/nodes'
import { analyzeRequirements } from './analyzeRequirements'
import { type ApprovedPlan, approvePlan } from './approvePlan'
import { buildPlanFromRequirements } from './buildPlanFromRequirements'
import type { Analysis } from './readAnalysis'

/** Splits a goal into requirements and a plan, which the user approves. */
export const nodeAnalyze: AgentNode = async (state, context) => {
  const { stream, decisionMgr } = context
  stream.emitStatus('clarifying', '🤔 让我想想你需要什么...')
  let tokenUsage = noUsage
  const changeRequests: string[] = []
  const analyze = async (changeRequest?: string) => {
    if (changeRequest) changeRequests.push(changeRequest)
    const analysis = await analyzeRequirements(state, context, changeRequests.join('\n'))
    stream.accumulateTokenUsage(analysis.tokenUsage)
    tokenUsage = addUsage(tokenUsage, analysis.tokenUsage)
    return analysis
  }
  const found = await analyze()
  const approved: ApprovedPlan = state.planApproved ? found : await approvePlan(found, decisionMgr, analyze)
  const { understanding, requirements, changes = [] } = approved
  const plan = buildPlanFromRequirements(requirements)
  if (plan.length > 1) stream.emitStream(describe({ understanding, requirements }), 'analyze')
  return {
    understanding,
    requirements,
    tokenUsage,
    plan,
    planApproved: true,
    ...(changes.length > 0 && { messages: [changeMessage(changes.join('\n'))] }),
  }
}

const changeMessage = (changes: string): LLMMessage => ({
  role: 'user',
  content: `【用户对计划的修改】${changes}`,
  said: changes,
})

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
