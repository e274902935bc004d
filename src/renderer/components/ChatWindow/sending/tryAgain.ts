import type { AgentTask } from '../../../stores/tasks/agentTask'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { mayAsk } from './mayAsk'
import { analysisIn } from './sendMessage'
import { runTask } from './tasks/runTask'

/** Another try at a goal that was not reached, with what was sent along with it. */
export async function tryAgain({ conversationId = '', goal, roleIds }: AgentTask): Promise<void> {
  if (!(await mayAsk(conversationId))) return
  const { messages = [] } = conversationById(conversationId) ?? {}
  const { content = '', files } = messages.findLast(({ role }) => role === 'user') ?? {}
  await runTask(conversationId, { goal, files, roleIds, isAnalysis: analysisIn(content) !== undefined })
}
