import { stopAnswer } from '../../../stores/answers/useAnswerStore'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { runIn } from './useRun'

/** Stops the running task or answer of a conversation. */
export async function stopRun(conversationId: string): Promise<void> {
  const run = runIn(conversationId)
  if (run?.kind === 'answer') return stopAnswer(run.id)
  if (run) await stopTask(run.id)
}

export async function stopTask(id: string): Promise<void> {
  const { success } = await hostApi.agent.cancel(id)
  // The task hadn't started yet, or its end event was lost.
  if (!success) useTaskStore.getState().cancelTask(id)
}
