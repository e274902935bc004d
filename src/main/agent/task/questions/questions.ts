/*
 * Turns four situations that need the user into questions: an error, a failed check, a plan and a
 * single step. Each exported function sends a prompt through `requestDecision`, waits for the
 * result and maps it to a small union that the caller can branch on. Options are recognised only
 * by their position, so the order of `options` and the index checks below it have to change
 * together. A negative `choiceIndex` means that no option was chosen, and `typedText` then reads
 * what the user wrote.
 */
import type { DecisionPrompt, DecisionResult } from '../../../../shared/agent/events'
import type { PlanStep } from '../../../../shared/agent/work'
import type { HumanDecisionManager } from './HumanDecisionManager'
import { problemOf } from './problemOf'

type Guidance = { action: 'modify'; choiceText: string }
type ErrorAnswer = { action: 'retry' | 'skip' | 'abort' } | Guidance

/**
 * The order is tied to the index checks in `reportErrorToUser`: 0 retries, 1 skips, 3 aborts, and
 * 2 falls through to guidance.
 */
const errorChoices = [
  '🔄 重试 → 让 AI 再试一次',
  '⏭️ 跳过 → 跳过这个操作，继续后面的任务',
  '✏️ 告诉我怎么做 → 你给 AI 具体指令',
  '🛑 终止任务 → 完全停止当前任务',
]

/** Asks the user how to continue after an error that the agent can't solve. `subject` names the work that has failed. */
export async function reportErrorToUser(
  decisionMgr: HumanDecisionManager,
  errorMessage: string,
  subject: string,
): Promise<ErrorAnswer> {
  const problem = problemOf(errorMessage)
  const answer = await decisionMgr.requestDecision({
    type: 'error_recovery',
    question: [
      '❌ AI 执行操作时遇到了问题',
      `操作：${subject}`,
      `问题：${problem.summary}`,
      '',
      '你可以：',
    ].join('\n'),
    options: errorChoices,
    textInput: true,
    placeholder: '告诉 AI 应该怎么做...',
    suggestions: problem.suggestions,
  })
  if (answer.choiceIndex === 0) return { action: 'retry' }
  if (answer.choiceIndex === 1) return { action: 'skip' }
  // A timeout ends the task here, while in `askAboutFailedCheck` it skips the repair and keeps the
  // work.
  if (answer.choiceIndex === 3 || answer.timedOut) return { action: 'abort' }
  return guidanceIn(answer)
}

/**
 * Picking the guidance option itself has index 2, so `typedText` gives '' and the default text,
 * which leaves the decision to the model, takes its place. Typed text such as ' 用蓝色 ' becomes
 * '用蓝色'.
 */
const guidanceIn = (answer: DecisionResult): Guidance => ({
  action: 'modify',
  choiceText: typedText(answer) || '请自行判断并继续',
})

/** Asks the user how to continue when the agent can't repair a failed check. `failure` says in one line what fails. */
export async function askAboutFailedCheck(
  decisionMgr: HumanDecisionManager,
  failure: string,
): Promise<{ action: 'retry' | 'skip' } | Guidance> {
  const answer = await decisionMgr.requestDecision({
    type: 'error_recovery',
    question: failure,
    options: [
      '🔄 重试 → 让 AI 再修一次',
      '⏭️ 跳过 → 不再修，其余的工作都算数',
      '✏️ 告诉我怎么做 → 你给 AI 具体指令',
    ],
    textInput: true,
    placeholder: '告诉 AI 应该怎么做...',
  })
  if (answer.choiceIndex === 0) return { action: 'retry' }
  if (answer.choiceIndex === 1 || answer.timedOut) return { action: 'skip' }
  return guidanceIn(answer)
}

type PlanAnswer = { approved: true } | { approved: false; modification?: string }

export async function requestPlanApproval(
  decisionMgr: HumanDecisionManager,
  planSteps: PlanStep[],
): Promise<PlanAnswer> {
  const answer = await decisionMgr.requestDecision({
    type: 'plan_approval',
    question: [
      '📋 执行计划',
      ...planSteps.map(({ description }, index) => `${index + 1}. ${description}`),
      '请确认是否按此计划执行：',
    ].join('\n'),
    options: ['✅ 批准执行', '✏️ 修改计划', '❌ 拒绝，重新规划'],
    textInput: true,
    placeholder: '请补充修改说明...',
  })
  // Leaving the choice to the AI counts as approval. It has to be tested before the last line,
  // which would take it for a request to change the plan.
  if (answer.choiceIndex === 0 || answer.answer.kind === 'aiDecides') return { approved: true }
  if (answer.choiceIndex === 2) return { approved: false }
  // Choosing the second option without typing gives an empty `modification`, while a refusal has
  // no such field at all.
  return { approved: false, modification: typedText(answer) }
}

type StepAnswer = { confirmed: boolean } | { confirmed: true; modified: true; choiceText: string }

export async function requestStepConfirmation(
  decisionMgr: HumanDecisionManager,
  description: string,
  call: NonNullable<DecisionPrompt['call']>,
): Promise<StepAnswer> {
  const answer = await decisionMgr.requestDecision({
    type: 'step_confirm',
    question: `⚡ 步骤确认：${description}`,
    call,
    options: ['✅ 执行此步骤', '⏭️ 跳过此步骤', '✏️ 修改参数后执行'],
    textInput: true,
    placeholder: '如需修改参数，请说明...',
  })
  if (answer.choiceIndex === 0 || answer.answer.kind === 'aiDecides') return { confirmed: true }
  if (answer.choiceIndex === 1) return { confirmed: false }
  return { confirmed: true, modified: true, choiceText: typedText(answer) }
}

/** Returns the text that the user has typed; empty if they chose an option. */
function typedText({ choiceIndex, choiceText }: DecisionResult): string {
  return choiceIndex >= 0 ? '' : choiceText.trim()
}
