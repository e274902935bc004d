import { conversationById } from '../../../stores/conversations/conversationStore'
import { mayAsk } from './mayAsk'
import { analysisIn } from './sendMessage'
import { runTask } from './tasks/runTask'

/** Another try at a goal that was not reached, with what was sent along with it. */
export async function tryAgain(conversationId: string, goal: string): Promise<void> {
  if (!(await mayAsk(conversationId))) return
  const { messages = [] } = conversationById(conversationId) ?? {}
  const { content = '', files } = messages.findLast(({ role }) => role === 'user') ?? {}
  await runTask(conversationId, { goal, files, isAnalysis: analysisIn(content) !== undefined })
}
