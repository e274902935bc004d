/*
 * Summarizes a completed task that had at least two requirements, using the given model. The
 * prompt is built from the goal, the result and the model's own texts among the steps. The answer
 * and its token usage go back into the task in the store, and the usage is booked separately.
 */
import type { AgentStep } from '../../../../../shared/agent/events'
import type { TokenUsage } from '../../../../../shared/agent/usage'
import type { ModelChoice } from '../../../../../shared/hostApi/models'
import { sendHostedChat } from '../../../../services/hostedChat/sendHostedChat'
import { addSummary, type AgentTask } from '../../../../stores/tasks/agentTask'
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { bookUsage } from '../bookUsage'

/**
 * Has the model that worked on a task sum it up, once, when its own last words can't: of several requirements they tell
 * only of the last one.
 */
export async function summarizeTask(taskId: string, model: ModelChoice): Promise<void> {
  const task = taskById(taskId)
  if (task?.status !== 'completed' || task.steps.filter(beginsRequirement).length < 2) return
  const tell = (summary?: string, usage?: TokenUsage) =>
    useTaskStore.getState().changeTask(taskId, (task) => addSummary(task, summary, usage))
  // The summary is blank while the model works. The second call replaces it, with undefined if the
  // answer failed or is empty.
  tell('')
  let tokenUsage: TokenUsage | undefined
  const onUsage = (usage: TokenUsage) => void (tokenUsage = usage)
  const prompt = [{ role: 'user' as const, content: summaryPrompt(task) }]
  const answer = await sendHostedChat(prompt, model, { onUsage }).catch(() => '') // its own words are there
  // Replaces the task's own usage, so that just the tokens of this request are booked.
  bookUsage({ ...task, tokenUsage })
  tell(answer.trim() || undefined, tokenUsage)
}

const beginsRequirement = ({ metadata, content }: AgentStep) =>
  metadata.streamGroupId === 'execute' && /^\s*#+ 📋 需求/u.test(content)

const instruction = `你是任务总结助手。请基于下面的「任务目标」与「最终产出」，为最终用户撰写一份简洁的**任务总结**：说明任务目标、完成情况、最终交付了什么成果（文件 / 结论 / 答案）。

重要约束：这是「任务总结」而**不是**「过程总结」——不要逐条或分段复述执行步骤、调用了哪些工具、经历了几轮推理；只呈现面向用户的成果结论。`

const summaryPrompt = ({ goal, result, steps }: AgentTask): string => {
  const outputs = finalOutputs(steps)
  const sections = [
    goal && `## 任务目标\n${goal}`,
    result && `## 后端返回的最终结论\n${result}`,
    outputs.length > 0 && `## 最终产出 / 结论\n${outputs.join('\n\n')}`,
  ]
  // Drops the sections that are empty, such as a missing result.
  return [instruction, ...sections].filter(Boolean).join('\n\n')
}

const LONGEST_OUTPUT = 1500
const MOST_OUTPUTS = 20
/** Texts that begin alike say the same. */
const BEGINNING = 80

/** What the model has said, the newest first. */
function finalOutputs(steps: AgentStep[]): string[] {
  const outputs = new Map<string, string>()
  // Going backwards keeps the newest of texts that share their first 80 characters, and the newest
  // 20 overall. toReversed copies, so the task's steps keep their order.
  for (const { content, metadata } of steps.toReversed()) {
    const isSaid = metadata.streamGroupId?.startsWith('graph-thought-')
    const text = isSaid ? content.trim() : ''
    const beginning = text.slice(0, BEGINNING)
    if (!text || outputs.has(beginning)) continue
    // The key is taken from the uncut text, and the ellipsis shows the model that something is
    // missing.
    outputs.set(beginning, text.length > LONGEST_OUTPUT ? `${text.slice(0, LONGEST_OUTPUT)}…` : text)
    if (outputs.size === MOST_OUTPUTS) break
  }
  return [...outputs.values()]
}
