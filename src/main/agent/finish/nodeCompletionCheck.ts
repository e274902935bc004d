import type { PlanStep } from '../../../shared/agent/work'
import { BRIEF_EVAL_EXAMPLE } from '../answers/evalSignal'
import type { AgentNode, NodeContext } from '../task/nodes'
import { adviceOrder } from '../prompts/closingMessages'
import type { AgentState, StateUpdate } from '../task/state/AgentState'
import {
  hasBuildOrTestPassed,
  hasFailedGate,
  hasFileLanding,
  isActionTask,
  wasDeclined,
} from '../work/evidence'
import { findLeftoverTempFiles } from './findLeftoverTempFiles'
import { isAdviceOnly, wasToldToAct } from './isAdviceOnly'
import { openTasksOf } from '../work/openTasks'

/** Decides whether a task is really finished: done, failed, or sent back with what is missing. */
export const nodeCompletionCheck: AgentNode = async (state, context) => {
  const left = openTasksOf(state.toolExecutions)
  if (left?.isRepeated) return leaveOpen(context)
  if (state.stalled) return failStalled(context)
  if (hasFailedGate(state.gateResults)) return judgeFailedGates(state, context)
  if (left?.needsUser || isDeclined(state)) return leaveOpen(context)
  const objection = state.overallStatus === 'blocked' && passOn(state, context)
  if (objection) return objection
  if (isAdviceOnly(state)) return judgeAdvice(state, context)
  const open = state.plan.filter(isOpen)
  return open.length > 0 ? judgeOpenSteps(state, open, context) : judgeFinishedPlan(state, context)
}

/** An answer may have been all that was wanted. */
const isDeclined = (state: AgentState) => !state.completedByLLM && wasDeclined(state)

const isOpen = ({ status }: PlanStep) => status === 'pending' || status === 'running'

/** Sent back, the model would say the same again: the final text names what is missing. */
function leaveOpen({ stream }: NodeContext): StateUpdate {
  stream.emitStatus('failed', '⏸️ 还有任务没有完成，需要你来决定怎样继续')
  return { status: 'failed' }
}

function failStalled({ stream }: NodeContext): StateUpdate {
  stream.emitStatus('failed', '⚠️ 执行循环因停滞终止（连续多轮无有效工具执行/错误过多），任务未完成')
  return { status: 'failed' }
}

/** Nothing when the task may not be sent back again; `step` gives its next run something to do. */
function sendBack(state: AgentState, order: string, step?: string): StateUpdate | undefined {
  const { executeRetryCount: retries, maxExecuteRetries: most, plan } = state
  if (retries >= most) return undefined
  return {
    status: 'executing',
    executeRetryCount: retries + 1,
    completedByLLM: false,
    ...(order && { messages: [{ role: 'user', content: order }] }),
    ...(step && withOpenStep(plan, step)),
  }
}

/** What is wanted once more is no further step. */
function withOpenStep(plan: PlanStep[], description: string): StateUpdate {
  const others = plan.at(-1)?.description === description ? plan.slice(0, -1) : plan
  return { plan: [...others, { description, status: 'pending' }], currentStepIndex: others.length }
}

/** The report of the checks has told the model what is wrong. */
const toldAlready = ''

/** A model's word doesn't stand against a build that fails. */
function judgeFailedGates(state: AgentState, { stream }: NodeContext): StateUpdate {
  const problem = state.targetPriority || state.verificationReport || '修复没有通过的检查'
  const again = sendBack(state, toldAlready, problem)
  if (again) {
    stream.emitStatus(
      'executing',
      `🔄 检查没有通过，第 ${again.executeRetryCount}/${state.maxExecuteRetries} 次重试`,
    )
    return again
  }
  stream.emitStatus('failed', '⚠️ 重试后检查仍没有通过，任务未完成')
  const last = state.plan.length - 1
  const plan = state.plan.map((step, at): PlanStep => (at === last ? { ...step, status: 'failed' } : step))
  return { status: 'failed', plan }
}

/** What else was found fault with may be meant so: the model hears of it once. */
function passOn(state: AgentState, { stream }: NodeContext): StateUpdate | undefined {
  const problem = state.targetPriority
  if (!problem || state.executeRetryCount > 0) return undefined
  const again = sendBack(state, toldAlready, problem)
  if (again) stream.emitStatus('executing', `🔄 ${problem}`)
  return again
}

/** The model hears of it once. If it keeps to its word, it needs something that only the user can give. */
function judgeAdvice(state: AgentState, { stream }: NodeContext): StateUpdate {
  if (wasToldToAct(state)) {
    stream.emitStatus('failed', '⚠️ 重试后仍「只给建议未动手」，任务未完成')
    return { status: 'failed' }
  }
  stream.emitStatus(
    'executing',
    '⚠️ 检测到「只给建议没动手」：任务需要落地改动，但全程无任何成功的写/执行工具调用',
  )
  stream.emitOperation(
    '⚠️ 任务未完成：你只输出了分析或排查建议，却没有调用任何工具（file-write / replace-in-file / shell-exec 等）真实落地改动。这不算完成——请真正动手执行任务：用工具读取相关文件、用 replace-in-file / file-write 修改或新建文件、必要时用 shell-exec 运行验证。',
  )
  stream.emitStatus(
    'executing',
    `🔄 第 1/${state.maxExecuteRetries} 次重试：因「只给建议未动手」打回，交给 AI 真正执行`,
  )
  // Where nothing was done, no step is.
  const plan = state.plan.map((step): PlanStep => ({ ...step, status: 'pending' }))
  return { ...sendBack(state, adviceOrder), plan, currentStepIndex: 0 }
}

async function judgeFinishedPlan(state: AgentState, { stream }: NodeContext): Promise<StateUpdate> {
  const { plan, workspacePath, taskStartedAt, completedByLLM } = state
  const failed = plan.filter(({ status }) => status === 'failed').length
  if (failed > 0) {
    stream.emitStatus('failed', `⚠️ ${failed}/${plan.length} 步执行失败，任务未完成`)
    stream.emitOperation(`❌ 计划中有 ${failed} 步执行失败（成功 ${plan.length - failed} 步），任务未完成`)
    return { status: 'failed' }
  }
  // Work that the model has closed well isn't taken up again for them: the final text names them.
  const leftovers = completedByLLM ? [] : await findLeftoverTempFiles(workspacePath, taskStartedAt)
  const names = leftovers.map(({ name }) => name).join('、')
  const again = names && sendBack(state, cleanupOrder(names), `处理临时文件：${names}`)
  if (again) {
    stream.emitOperation(`🧹 检测到工作区残留临时文件：${names}`)
    return again
  }
  stream.emitStatus('completed', '✅ 全部计划步骤已完成')
  stream.emitOperation(`✅ 全部 ${plan.length} 个步骤完成：${plan.length} 成功`)
  return { status: 'completed' }
}

const cleanupOrder = (names: string) => `🧹 收尾检查：本次任务在工作区**根目录**留下了临时文件：${names}。
这些通常是你为「查看文件片段 / 临时验证」产生的中间产物，不属于交付内容。请处理：
  · 用 file-delete 删除它们（删除前确认它不是项目正式文件）；
  · 若其中某个确实是交付的一部分，请在最终总结里说明它的用途并保留。
注意：不要用"未污染交付目录"这类说法覆盖事实——有残留就如实处理，或如实说明。`

function judgeOpenSteps(state: AgentState, open: PlanStep[], { stream }: NodeContext): StateUpdate {
  const { plan, maxExecuteRetries: most, toolExecutions } = state
  const again = sendBack(state, openStepsOrder(plan, open))
  if (again) {
    const { executeRetryCount: count } = again
    stream.emitStatus('executing', `🔄 检查发现 ${open.length} 步未完成，第 ${count}/${most} 次重试`)
    stream.emitOperation(`🔄 第 ${count}/${most} 次重试：${open.length} 步未完成，交给 AI 评估`)
    return again
  }
  if (isActionTask(state) && hasFileLanding(toolExecutions) && hasBuildOrTestPassed(toolExecutions)) {
    const names = open.map(({ description }, at) => `\n  ${at + 1}. ${description.slice(0, 60)}`).join('')
    stream.emitStatus('completed', '✅ 复核通过：有真实落盘且构建/测试已通过，判定任务完成')
    stream.emitOperation(
      `✅ 计划状态复核：${open.length} 个步骤此前未被标记完成，但本次会话有真实落盘、且构建/测试命令真实跑通 —— 按**客观事实**判定为已完成并自动补齐记账：${names}`,
    )
    return {
      status: 'completed',
      plan: plan.map((step) => (open.includes(step) ? { ...step, status: 'done' } : step)),
    }
  }
  const done = plan.filter(({ status }) => status === 'done').length
  stream.emitStatus('failed', `⚠️ 重试 ${most} 次后仍有 ${open.length}/${plan.length} 步未完成，执行结束`)
  stream.emitOperation(`⚠️ 重试 ${most} 次后未全部完成，任务未完成（已完成 ${done}/${plan.length} 步）`)
  return { status: 'failed' }
}

function openStepsOrder(plan: PlanStep[], open: PlanStep[]): string {
  const steps = plan.flatMap((step, at) => {
    const check = step.verification ? `（验收：${step.verification}）` : ''
    return open.includes(step) ? [`  ${at + 1}. ${step.description}${check}`] : []
  })
  return `⚠️ 系统检查发现还有 ${open.length} 个步骤未完成：
${steps.join('\n')}

请继续把未完成的部分真实做完（满足验收标准才算完成）。收口时只需在回复末尾给一个**极简信号**，不要再写【评估】/【理由】/【剩余】这类长段自评：
  · 全部完成 → 调用 task_complete 工具
  · 仍有未完成 → 调用 task_incomplete 工具并传入未完成任务数组：
    ${BRIEF_EVAL_EXAMPLE}
    （step 用上面的计划序号；未列出的步骤会被视为已完成）

禁止在未满足验收标准的情况下宣称完成。`
}
