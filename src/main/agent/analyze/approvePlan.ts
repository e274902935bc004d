import type { RequirementChoice } from '../../../shared/agent/decisionAnswer'
import type { PromptRequirementItem } from '../../../shared/agent/events'
import { priorityNames } from '../../../shared/agent/priorityNames'
import type { Requirement } from '../../../shared/agent/work'
import type { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { requestPlanApproval } from '../task/questions/questions'
import { buildPlanFromRequirements } from './buildPlanFromRequirements'
import type { Analysis } from './readAnalysis'

/** Repeats the analysis of the goal with the changes that the user wants. */
type AnalyzeAgain = (changeRequest: string) => Promise<Analysis>

export interface ApprovedPlan extends Analysis {
  /** What the user has changed. The agent must know it, because the goal still says what was wanted at first. */
  changes?: string[]
}

/** Asks the user to approve a plan, and changes it until they agree. Returns the approved requirements. */
export async function approvePlan(
  analysis: Analysis,
  decisionMgr: HumanDecisionManager,
  analyzeAgain: AnalyzeAgain,
  isChanged = false,
): Promise<ApprovedPlan> {
  const { requirements } = analysis
  if (requirements.length > 1) return pickRequirements(analysis, decisionMgr, analyzeAgain)
  const plan = buildPlanFromRequirements(requirements)
  if (plan.length < 2 && !isChanged) return analysis // a single step needs no approval
  // Omit the priority, because there is only one requirement.
  const steps = plan.map((step) => ({ ...step, description: step.description.replace(/^\[\w+\] /, '') }))
  const answer = await requestPlanApproval(decisionMgr, steps)
  if (answer.approved) return analysis
  return changePlan(requirements, answer.modification, decisionMgr, analyzeAgain)
}

async function changePlan(
  requirements: Requirement[],
  words: string | undefined,
  decisionMgr: HumanDecisionManager,
  analyzeAgain: AnalyzeAgain,
): Promise<ApprovedPlan> {
  const analysis = await analyzeAgain(describeWish(requirements, words))
  const approved = await approvePlan(analysis, decisionMgr, analyzeAgain, true)
  return { ...approved, changes: [...(words ? [words] : []), ...(approved.changes ?? [])] }
}

async function pickRequirements(
  analysis: Analysis,
  decisionMgr: HumanDecisionManager,
  analyzeAgain: AnalyzeAgain,
): Promise<ApprovedPlan> {
  const { requirements } = analysis
  const { answer, choiceText } = await decisionMgr.requestDecision({
    type: 'plan_approval',
    question: '📋 目标拆成了这些需求。勾选要做的，也可以更换或补充，确认后开始执行。',
    options: [],
    multiSelect: true,
    textInput: true,
    items: requirements.map(itemOf),
  })
  const words = choiceText.trim()
  if (answer.kind === 'otherRequirements' || words)
    return changePlan(requirements, words, decisionMgr, analyzeAgain)
  if (answer.kind !== 'requirements') return analysis
  return {
    ...analysis,
    requirements: chosenRequirements(requirements, answer),
    changes: describeChoice(requirements, answer),
  }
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
    const { steps, ...requirement } = requirements[at]!
    const dependencies = requirement.dependencies
      .map((each) => kept.indexOf(each))
      .filter((each) => each >= 0)
    const text = replace[idAt(at)]
    if (text) return { ...requirement, ...requirementFromText(text), dependencies }
    return { ...requirement, ...(steps && { steps }), dependencies }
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

/** Describes the change that the user wants. Without a text, asks for a different plan. */
function describeWish(requirements: Requirement[], words?: string): string {
  const titles = requirements.map(({ title }) => title).join('、')
  return `【用户修改要求】${words || `换一种拆解，不要重复这一组：${titles}`}`
}
