/*
 * Runs the goal of a failed task again with the files of the conversation's last user message,
 * passing no new question text.
 */
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { canAskModel } from './canAskModel'
import { analysisIn } from './sendMessage'
import { runTask } from './tasks/runTask'

/** Starts a new task with the same goal and attachments as a failed one. */
export async function retryTask({
  conversationId = '',
  goal,
  roleIds,
  onlyNeeded,
}: AgentTask): Promise<void> {
  if (!(await canAskModel(conversationId))) return
  const { messages = [] } = conversationById(conversationId) ?? {}
  const { content = '', files } = messages.findLast(({ role }) => role === 'user') ?? {}
  // The goal may lack the prefix: "//analyze 做一个网站" has the goal "做一个网站", so the message has to
  // tell whether only a plan was wanted.
  const isAnalysis = analysisIn(content) !== undefined
  await runTask(conversationId, { goal, files, roleIds, onlyNeeded, isAnalysis })
}
