import { create } from 'zustand'
import { taskIdOf, withdrawFrom, type ChatMessage } from '../../../../../../shared/conversation'
import { changeConversation, conversationById } from '../../../../../stores/conversations/conversationStore'
import { resolveFileChange, type AgentTask } from '../../../../../stores/tasks/agentTask'
import { checkpointStore } from '../../../../../stores/tasks/checkpointStore'
import { removeTasks, useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { mergeFileChangesByPath, type MergedFileChange } from '../../files/mergeFileChangesByPath'
import { undoEach } from '../../files/undoEach'

/** Messages that are to go: one, and all after it. */
export interface Withdrawal {
  conversationId: string
  /** The first of them. */
  messageId: string
  reason: 'withdraw' | 'edit' | 'regenerate'
  /** What follows once they are gone. */
  finish?(): void
}

/** The one about which the user is asked. */
export const useWithdrawal = create<{ withdrawal?: Withdrawal }>()(() => ({}))

/** Takes messages back. When later questions go too, or tasks have changed files since, the user is asked first. */
export function withdrawMessages(withdrawal: Withdrawal): void {
  const later = messagesOf(withdrawal).slice(1)
  const isAsked =
    later.some(({ role }) => role === 'user') ||
    changedFiles(withdrawal, useTaskStore.getState().tasks).length > 0
  if (isAsked) useWithdrawal.setState({ withdrawal })
  else applyRevert(withdrawal)
}

export function applyRevert(withdrawal: Withdrawal): void {
  const { conversationId, finish } = withdrawal
  const gone = messagesOf(withdrawal)
  useWithdrawal.setState({}, true)
  changeConversation(conversationId, (conversation) =>
    gone.length > 0 ? withdrawFrom(conversation, conversation.messages.indexOf(gone[0]!)) : conversation,
  )
  removeTasks(gone.flatMap((message) => taskIdOf(message) ?? []))
  void checkpointStore.clear(conversationId)
  finish?.()
}

function messagesOf({ conversationId, messageId }: Withdrawal): ChatMessage[] {
  const messages = conversationById(conversationId)?.messages ?? []
  const from = messages.findIndex(({ id }) => id === messageId)
  return from < 0 ? [] : messages.slice(from)
}

export interface ChangedFile {
  path: string
  /** What stands of each task's changes, the newest task first. */
  byTask: { taskId: string; change: MergedFileChange }[]
}

/** The files that tasks among the messages have changed and that were not put back since. */
export function changedFiles(withdrawal: Withdrawal, tasks: readonly AgentTask[]): ChangedFile[] {
  const files = new Map<string, ChangedFile>()
  for (const message of messagesOf(withdrawal).toReversed()) {
    const { id: taskId = '', fileChanges = [] } = tasks.find(({ id }) => id === taskIdOf(message)) ?? {}
    for (const change of mergeFileChangesByPath(fileChanges.filter(({ resolved }) => !resolved))) {
      const path = change.filePath.replaceAll('\\', '/')
      const file = files.get(path) ?? { path, byTask: [] }
      files.set(path, { path, byTask: [...file.byTask, { taskId, change }] })
    }
  }
  return [...files.values()]
}

/** Puts files back as they were before the tasks. Answers those with which that did not work. */
export async function restoreFiles(files: ChangedFile[]): Promise<string[]> {
  return (await undoEach(files, restoreFile)).map(({ path }) => path)
}

/** The newest task's changes first: each undo takes along what its task did to the file later. */
async function restoreFile({ byTask }: ChangedFile): Promise<boolean> {
  for (const { taskId, change } of byTask) {
    const { filePath, backupId, changes } = change
    const answer =
      changes.every(({ backupId }) => backupId) &&
      (await hostApi.agent.undoFileChangeTo(filePath, backupId).catch(() => undefined))
    if (!answer || !answer.success) return false
    useTaskStore.getState().changeTask(taskId, (task) => resolveFileChange(task, ...changes))
  }
  return true
}
