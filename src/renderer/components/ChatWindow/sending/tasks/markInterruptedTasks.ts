import { taskIdOf } from '../../../../../shared/conversation'
import { openConversation, useConversationStore } from '../../../../stores/conversations/conversationStore'
import { isOver } from '../../../../stores/tasks/agentTask'
import { unansweredTask } from '../../../../stores/tasks/readTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'

/** Marks tasks as ended that were running when the program was closed. Loading such a task is enough. */
export async function markInterruptedTasks(): Promise<void> {
  const { summaries } = useConversationStore.getState()
  for (const { id, taskStatus } of summaries ?? []) {
    if (taskStatus === undefined || isOver({ status: taskStatus })) continue
    const conversation = await openConversation(id).catch(() => undefined) // the others are still marked
    const message = conversation?.messages.findLast(taskIdOf)
    if (!message) continue
    const unstored = unansweredTask(message, id)
    await useTaskStore.getState().loadTasks([taskIdOf(message)!], unstored && [unstored])
  }
}
