import { lastingId, taskIdOf, type ChatMessage, type WithdrawnPart } from '../../../../shared/conversation'
import { hasFailedOrStopped, type AgentTask } from '../../../stores/tasks/agentTask'
import {
  avatarRow,
  footRows,
  messageRows,
  withdrawnRows,
  type MessageRow,
  type WithdrawnRow,
} from './messages/messageRows'
import { createTaskRows, type TaskRow } from './run/taskRows'

/** One row of the transcript. */
export type Row = MessageRow | WithdrawnRow | TaskRow

/** Returns a function that creates a conversation's rows. It reuses earlier rows where nothing has changed. */
export function createRows(): (
  messages: ChatMessage[],
  tasks: AgentTask[],
  withdrawn?: readonly WithdrawnPart[],
) => Row[] {
  const taskRows = createTaskRows()
  return (messages, tasks, withdrawn = []) => {
    const tasksById = new Map(tasks.map((task) => [task.id, task]))
    return messages.flatMap((message, at): Row[] => {
      const task = tasksById.get(taskIdOf(message) ?? '')
      const isLast = at === messages.length - 1
      const before = messages[at - 1]
      const former = tasksById.get((before && taskIdOf(before)) ?? '')
      // A task that failed or was stopped hasn't answered the question.
      const isReply = before?.role === 'user' || (former !== undefined && hasFailedOrStopped(former))
      return [
        avatarRow(message),
        ...(task ? taskRows(task, isLast) : messageRows(message, isLast)),
        ...footRows(message, isLast, isReply),
        ...withdrawnRows(withdrawn, lastingId(message)),
      ]
    })
  }
}
