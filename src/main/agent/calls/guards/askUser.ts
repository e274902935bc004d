import { awaitToolApproval } from '../../task/questions/approvals'
import { runningTask } from '../../task/runningTasks'
import { requestStepConfirmation } from '../../task/questions/questions'
import type { Question, Refusal } from './Guard'
import { previewedDiff } from '../page/fileChange'
import { knownArguments } from '../../../tools/consent/questionAbout'
import type { CallEnvironment, PreparedCall } from '../PreparedCall'

/** Asks the user to approve a call. Returns a refusal, or undefined if the call may run. */
export async function askConsent(
  { id, name, args }: PreparedCall,
  question: Question,
  { task }: CallEnvironment,
): Promise<Refusal | undefined> {
  let unanswered: Refusal['unanswered']
  const onUnanswered = () => void (unanswered = { deletes: (question.deletes ?? []).map(({ path }) => path) })
  const approval = { ...question, taskId: task.taskId, toolCallId: id, toolName: name, args, onUnanswered }
  if (await awaitToolApproval(approval)) return undefined
  const { reason, subject, isDestructive } = question
  const why = runningTask(task.taskId)?.request.context.isUnattended
    ? '现在没有人在场，已跳过。用户在“运行一次”中允许同样的操作之后，按时运行时才能执行；请在回答里告诉用户'
    : '未获确认，已跳过（如需执行请手动运行）'
  const answer = isDestructive
    ? `⛔ ${reason}，${why}：${subject.slice(0, 120)}`
    : `用户拒绝了工具 ${name} 的调用`
  return { kind: 'refuse', answer, status: 'rejected', isDeclined: true, ...(unanswered && { unanswered }) }
}

/** Asks the user to confirm a call, if step-by-step mode is on. */
export async function confirmStep(
  { name, args, tool, context }: PreparedCall,
  { task, decisionMgr }: CallEnvironment,
): Promise<Refusal | undefined> {
  if (!task.request.stepByStep || !decisionMgr) return undefined
  const requirement = task.requirements[task.currentRequirementIndex]
  const description = requirement ? `需求「${requirement.title}」` : task.goal.slice(0, 100)
  const answer = await requestStepConfirmation(decisionMgr, description, {
    toolName: name,
    display: tool?.display,
    args: knownArguments(tool, args),
    cwd: task.workspacePath,
    diff: await tool?.previewOf(args, context).then((diff) => diff && previewedDiff(diff)),
  })
  if (!answer.confirmed)
    return {
      kind: 'refuse',
      status: 'skipped-by-user',
      isDeclined: true,
      notice: `⏭️ 用户跳过: ${name}`,
      answer: `⏭️ 用户跳过了步骤: [${name}] ${description}`,
    }
  if (!('modified' in answer)) return undefined
  const { choiceText: said } = answer
  const changeRequest = said || '请参考修改意见'
  return {
    kind: 'refuse',
    ...(said && { said }),
    status: 'user_modified',
    notice: `✏️ 用户要求修改参数: ${name}`,
    answer: `[用户修改参数] 用户希望对 ${name} 的调用进行调整: "${changeRequest}"。请根据用户的修改意见重新组织参数并重新调用。`,
  }
}
