import { stopAnswer } from '../../../stores/answers/useAnswerStore'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { runIn } from './useRun'

/** Stops what runs in a conversation; what runs in others goes on. */
export async function stopRun(conversationId: string): Promise<void> {
  const run = runIn(conversationId)
  if (run?.kind === 'answer') return stopAnswer(run.id)
  if (run) await stopTask(run.id)
}

export async function stopTask(id: string): Promise<void> {
  const { success } = await hostApi.agent.cancel(id)
  // It has not begun yet, or its end was never heard of.
  if (!success) useTaskStore.getState().cancelTask(id)
}
