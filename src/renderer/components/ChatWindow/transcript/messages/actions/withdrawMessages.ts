import { create } from 'zustand'
import { taskIdOf, withdrawFrom } from '../../../../../../shared/conversation'
import { changeConversation, conversationById } from '../../../../../stores/conversations/conversationStore'
import { resolveFileChange, type AgentTask, type TaskFileChange } from '../../../../../stores/tasks/agentTask'
import { checkpointStore } from '../../../../../stores/tasks/checkpointStore'
import { useTaskStore } from '../../../../../stores/tasks/useTaskStore'

/** Messages that are to go: one, and all after it. */
export interface Withdrawal {
  conversationId: string
  /** The first of them. */
  messageId: string
  reason: 'withdraw' | 'edit' | 'regenerate'
  /** What follows once they are gone. */
  finish?(): void
}

/** The one for which the user has to say what becomes of the files that were changed since. */
export const useWithdrawal = create<{ withdrawal?: Withdrawal }>()(() => ({}))

/** Takes messages back. When tasks among them have changed files, the user is asked first. */
export function withdrawMessages(withdrawal: Withdrawal): void {
  if (changedFiles(withdrawal, useTaskStore.getState().tasks).length > 0)
    useWithdrawal.setState({ withdrawal })
  else applyRevert(withdrawal)
}

export function applyRevert({ conversationId, messageId, finish }: Withdrawal): void {
  useWithdrawal.setState({}, true)
  changeConversation(conversationId, (conversation) => {
    const at = conversation.messages.findIndex(({ id }) => id === messageId)
    return at < 0 ? conversation : withdrawFrom(conversation, at)
  })
  void checkpointStore.clear(conversationId)
  finish?.()
}

export interface ChangedFile {
  path: string
  /** What stands of its changes, those of the newest task first. */
  byTask: Map<string, TaskFileChange[]>
}

/** The files that tasks among the messages have changed and that were not put back since. */
export function changedFiles(
  { conversationId, messageId }: Withdrawal,
  tasks: readonly AgentTask[],
): ChangedFile[] {
  const messages = conversationById(conversationId)?.messages ?? []
  const from = messages.findIndex(({ id }) => id === messageId)
  const files = new Map<string, ChangedFile>()
  for (const message of from < 0 ? [] : messages.slice(from).toReversed()) {
    const { id = '', fileChanges = [] } = tasks.find(({ id }) => id === taskIdOf(message)) ?? {}
    for (const change of fileChanges) {
      if (change.resolved) continue
      const file = files.get(change.filePath) ?? { path: change.filePath, byTask: new Map() }
      file.byTask.set(id, [...(file.byTask.get(id) ?? []), change])
      files.set(file.path, file)
    }
  }
  return [...files.values()]
}

/** Puts files back as they were before the tasks. Answers those with which that did not work. */
export async function restoreFiles(files: ChangedFile[]): Promise<string[]> {
  const left: string[] = []
  for (const file of files) if (!(await restoreFile(file))) left.push(file.path)
  return left
}

/** The newest task's changes first: each undo takes along what its task did to the file later. */
async function restoreFile({ path, byTask }: ChangedFile): Promise<boolean> {
  for (const [taskId, changes] of byTask) {
    const first = changes[0]?.backupId
    const answer = first && (await hostApi.agent.undoFileChangeTo(path, first).catch(() => undefined))
    if (!answer || !answer.success) return false
    useTaskStore.getState().changeTask(taskId, (task) => resolveFileChange(task, ...changes))
  }
  return true
}
