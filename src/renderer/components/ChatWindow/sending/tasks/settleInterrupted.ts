import { taskIdOf } from '../../../../../shared/conversation'
import { openConversation, useConversationStore } from '../../../../stores/conversations/conversationStore'
import { isOver } from '../../../../stores/tasks/agentTask'
import { unansweredTask } from '../../../../stores/tasks/readTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'

/** Tasks that the last run of the program took along with it: reading one notes that it has ended. */
export async function settleInterrupted(): Promise<void> {
  const { summaries } = useConversationStore.getState()
  for (const { id, taskStatus } of summaries ?? []) {
    if (taskStatus === undefined || isOver({ status: taskStatus })) continue
    const message = (await openConversation(id))?.messages.findLast(taskIdOf)
    if (!message) continue
    const unstored = unansweredTask(message, id)
    await useTaskStore.getState().loadTasks([taskIdOf(message)!], unstored && [unstored])
  }
}
