import { randomUUID } from 'node:crypto'
import type { RequirementChoice } from '../../../shared/agent/decisionAnswer'
import type { PromptRequirementItem } from '../../../shared/agent/events'
import { priorityNames } from '../../../shared/agent/priorityNames'
import type { Requirement } from '../../../shared/agent/work'
import type { NodeContext } from '../task/nodes'
import type { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { requestPlanApproval } from '../task/questions/questions'
import { buildPlanFromRequirements, planLines } from './buildPlanFromRequirements'
import type { Planner } from './Planner'
import type { Analysis } from './readAnalysis'
import { inOrder } from './readPlanReply'

/** Something that the user has said or selected when they saw the plan. */
export interface PlanRemark {
  /** The user's words, or a description of what they have selected. */
  said: string
  /** The plan at that time, with the answer to the user's question. The words alone may make no sense. */
  context: string
}

export interface ApprovedPlan extends Analysis {
  /** The agent must know these, because the goal still says what was wanted at first. */
  remarks: PlanRemark[]
}

/**
 * Asks the user to approve a plan. Changes it, and answers questions about it, until they agree. `keep` stores what has
 * been agreed so far.
 */
export async function approvePlan(
  found: Analysis,
  planner: Pick<Planner, 'replace' | 'discuss'>,
  { decisionMgr, stream }: Pick<NodeContext, 'decisionMgr' | 'stream'>,
  keep: (plan: ApprovedPlan) => void,
): Promise<ApprovedPlan> {
  const remarks: PlanRemark[] = []
  let plan = found
  let promptId = randomUUID()
  for (;;) {
    const { requirements } = plan
    keep({ ...plan, remarks })
    const answer = await askForApproval(requirements, plan !== found, promptId, decisionMgr)
    if (answer.kind === 'approved') {
      const choices = answer.changes.map((said) => ({ said, context: '' }))
      return { ...plan, requirements: answer.requirements, remarks: [...remarks, ...choices] }
    }
    if (answer.kind === 'refused') {
      plan = await planner.replace(plan)
      promptId = randomUUID()
      continue
    }
    const { said } = answer
    const reply = await planner.discuss(requirements, said)
    const context = `当时的计划：\n${planLines(requirements)}`
    remarks.push({ said, context: reply.answer ? `${context}\n你的回答：${reply.answer}` : context })
    if (reply.answer) stream.emitStream(reply.answer, `plan-answer-${remarks.length}`)
    if (reply.requirements !== requirements) {
      // The model's first summary may mention what the user has dropped now.
      plan = { understanding: '按你改过的计划来做', requirements: reply.requirements }
      promptId = randomUUID()
    }
    if (reply.mayBegin || plan.requirements.length === 0) return { ...plan, remarks }
  }
}

type Approval =
  | { kind: 'approved'; requirements: Requirement[]; changes: string[] }
  /** The user wants a different plan. */
  | { kind: 'refused' }
  | { kind: 'remark'; said: string }

async function askForApproval(
  requirements: Requirement[],
  isChanged: boolean,
  promptId: string,
  decisionMgr: HumanDecisionManager,
): Promise<Approval> {
  if (requirements.length > 1) return pickRequirements(requirements, promptId, decisionMgr)
  const approved: Approval = { kind: 'approved', requirements, changes: [] }
  const plan = buildPlanFromRequirements(requirements)
  if (plan.length < 2 && !isChanged) return approved // a single step needs no approval
  // Omit the priority, because there is only one requirement.
  const steps = plan.map((step) => ({ ...step, description: step.description.replace(/^\[\w+\] /, '') }))
  const answer = await requestPlanApproval(decisionMgr, steps)
  if (answer.approved) return approved
  return answer.modification ? { kind: 'remark', said: answer.modification } : { kind: 'refused' }
}

async function pickRequirements(
  requirements: Requirement[],
  promptId: string,
  decisionMgr: HumanDecisionManager,
): Promise<Approval> {
  const { answer, choiceText } = await decisionMgr.requestDecision({
    promptId,
    type: 'plan_approval',
    question: '📋 目标拆成了这些需求。勾选要做的，也可以更换或补充，确认后开始执行。',
    options: [],
    multiSelect: true,
    textInput: true,
    items: requirements.map(itemOf),
  })
  const said = choiceText.trim()
  if (said) return { kind: 'remark', said }
  if (answer.kind === 'otherRequirements') return { kind: 'refused' }
  if (answer.kind !== 'requirements') return { kind: 'approved', requirements, changes: [] }
  const changes = describeChoice(requirements, answer)
  return { kind: 'approved', requirements: chosenRequirements(requirements, answer), changes }
}

type Choice = Omit<RequirementChoice, 'isAuto'>

/** Names the requirements that the user has left out or replaced. */
function describeChoice(requirements: Requirement[], { select, replace }: Choice): string[] {
  return requirements.flatMap(({ title }, at) => {
    if (select !== 'all' && !select.includes(idAt(at))) return `不做「${title}」`
    const text = replace[idAt(at)]
    return text ? `「${title}」改为「${text.trim()}」` : []
  })
}

function itemOf(requirement: Requirement, at: number): PromptRequirementItem {
  const { title, description, priority, steps = [], dependencies } = requirement
  const acceptance = steps.flatMap(({ verification }) => verification ?? [])
  return {
    id: idAt(at),
    label: title,
    ...(description !== title && { desc: description }),
    ...(dependencies.length > 0 && { sub: `在 ${dependencies.map(idAt).join('、')} 之后` }),
    ...(acceptance.length > 0 && { acc: acceptance.join('；') }),
    tags: [priorityNames[priority]],
  }
}

const idAt = (at: number): string => `R${at + 1}`

/**
 * Returns the chosen requirements in the order of the plan, because later ones may depend on earlier ones. Those that
 * the user has added come last.
 */
function chosenRequirements(requirements: Requirement[], { select, replace, add }: Choice): Requirement[] {
  const kept = requirements.flatMap((_, at) => (select === 'all' || select.includes(idAt(at)) ? at : []))
  const chosen = kept.map((at): Requirement => {
    const requirement = inOrder(requirements[at]!, kept)
    const text = replace[idAt(at)]
    return text ? { ...requirement, ...requirementFromText(text), steps: undefined } : requirement
  })
  const added = add.map((text): Requirement => ({
    ...requirementFromText(text),
    priority: 'medium',
    dependencies: [],
    status: 'pending',
  }))
  return [...chosen, ...added]
}

/** Uses the first line of the user's text as the title of a requirement. */
function requirementFromText(text: string): { title: string; description: string } {
  const [title = text] = text.trim().split('\n')
  return { title, description: text.trim() }
}
