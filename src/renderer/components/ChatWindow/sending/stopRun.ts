import { stopAnswer } from '../../../stores/answers/useAnswerStore'
import { runIn } from './useRun'

/** Stops what runs in a conversation. It ends when all that it had begun has ended. */
export async function stopRun(conversationId: string): Promise<void> {
  const run = runIn(conversationId)
  if (run?.kind === 'answer') stopAnswer(run.id)
  else if (run) await hostApi.agent.cancel(run.id)
}
