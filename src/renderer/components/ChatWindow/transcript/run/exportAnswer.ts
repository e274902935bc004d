import { failure } from '../../../../../shared/result'
import type { AgentTask } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { answerOf } from './outcome'

/** Writes an answer as a Word file, which from then on is one of the task's files. Answers what went wrong. */
export async function exportAnswer(task: AgentTask): Promise<string | undefined> {
  const { id, title } = task
  const answer = answerOf(task)
  const heading = /^\s*#{1,6}\s+(.+)/
    .exec(answer)?.[1]
    ?.replace(/[*_`#]/g, '')
    .trim()
  const written = await hostApi.chat
    .genDocFromStream(answer, heading || title, 'docx')
    .catch((error: unknown) => failure(error))
  if (!written.success) return written.error
  const { name, path } = written
  const file = { name, path, type: 'docx', changeType: 'added' as const }
  useTaskStore.getState().changeTask(id, (task) => ({ ...task, files: [...(task.files ?? []), file] }))
  return undefined
}
