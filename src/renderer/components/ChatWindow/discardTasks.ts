/*
 * Cleans up after a deleted conversation: its running tasks are cancelled first, then its
 * checkpoints and the records of its tasks are removed.
 */
import { taskIdOf, type Conversation } from '../../stores/conversations/conversation'
import { checkpointStore } from '../../stores/tasks/checkpointStore'
import { useTaskStore } from '../../stores/tasks/useTaskStore'

/** What a deleted conversation had done goes with it, and nothing of it works on unseen. */
export async function discardTasks({ id, title, messages }: Conversation): Promise<void> {
  const taskIds = messages.flatMap((message) => taskIdOf(message) ?? [])
  const { taskIds: running } = await hostApi.agent.listRunning()
  // With allSettled, a cancellation that fails stops neither the other ones nor the removal below.
  await Promise.allSettled(taskIds.filter((task) => running.includes(task)).map(hostApi.agent.cancel))
  await checkpointStore.clear(id)
  await Promise.allSettled([
    hostApi.chat.exportConversation({ id, title, messages: [] }),
    ...taskIds.map((task) => useTaskStore.getState().removeTask(task)),
    ...taskIds.map((task) => hostApi.agent.trajectory.delete(task)),
  ])
}
