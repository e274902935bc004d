/*
 * Runs the analysis step of a task: it gets requirements from the planner, has the user approve
 * them unless the state says they already did, and turns the result into plan steps. One planner
 * serves the whole run, so later remarks continue the same conversation with the model. While
 * approval is pending, each round stores the open plan and the remarks so far; the returned update
 * carries the final ones.
 */
import { priorityNames } from '../../../shared/agent/priorityNames'
import type { Requirement } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import type { AgentNode } from '../task/nodes'
import { runningTask } from '../task/runningTasks'
import type { AgentState } from '../task/state/AgentState'
import { type ApprovedPlan, approvePlan, type PlanRemark } from './approvePlan'
import { buildPlanFromRequirements } from './buildPlanFromRequirements'
import { Planner } from './Planner'
import type { Analysis } from './readAnalysis'

/** Splits a goal into requirements and a plan, which the user approves. */
export const nodeAnalyze: AgentNode = async (state, context) => {
  const { stream } = context
  stream.emitStatus('clarifying', '🤔 让我想想你需要什么...')
  const planner = new Planner(state, context)
  const found = await planner.plan()
  const approved: ApprovedPlan = state.planApproved
    ? { ...found, remarks: [] }
    : await approvePlan(found, planner, context, (open) => keepOpenPlan(state, open))
  const { understanding, requirements, remarks } = approved
  // Built only after approval, so that dropped or changed requirements don't leave steps behind.
  const plan = buildPlanFromRequirements(requirements)
  if (plan.length > 1) stream.emitStream(describe({ understanding, requirements }), 'analyze')
  return {
    understanding,
    requirements,
    tokenUsage: planner.tokenUsage,
    plan,
    planApproved: true,
    ...(remarks.length > 0 && { messages: [messageOf(remarks)] }),
  }
}

/** Stores a plan that the user hasn't approved yet, so that it outlasts a stop and the end of the program. */
function keepOpenPlan({ taskId, messages }: AgentState, { requirements, remarks }: ApprovedPlan): void {
  const task = runningTask(taskId)
  task?.checkpoint.save({ requirements })
  // Each call starts from the unchanged `messages` of the state and rebuilds one message from all
  // remarks, so repeated saves don't pile up duplicates.
  if (remarks.length > 0) task?.turn?.save([...messages, messageOf(remarks)])
}

/**
 * `content` adds the plan that each remark was about, while `said` holds the bare words.
 * Selections have an empty context, which is left out.
 */
const messageOf = (remarks: PlanRemark[]): LLMMessage => ({
  role: 'user',
  content: remarks
    .map(({ said, context }) => [`【用户对计划说】${said}`, context].filter(Boolean).join('\n'))
    .join('\n\n'),
  said: remarks.map(({ said }) => said).join('\n'),
})

function describe({ understanding, requirements }: Analysis): string {
  const lines = requirements.map(describeRequirement)
  return `**理解你的意思**：${understanding}\n\n**需要做的事情**：\n${lines.join('\n')}\n`
}

function describeRequirement(requirement: Requirement, at: number): string {
  const { priority, title, description, dependencies } = requirement
  // Indexes become the numbers shown in the list: [0, 1] gives "1, 2". Without dependencies this
  // is empty, and the brackets are omitted too.
  const after = dependencies.map((dependency) => dependency + 1).join(', ')
  const details = description === title ? '' : ` — ${description}`
  return `  ${at + 1}. [${priorityNames[priority]}] ${title}${details}${after && ` (依赖: ${after})`}`
}
