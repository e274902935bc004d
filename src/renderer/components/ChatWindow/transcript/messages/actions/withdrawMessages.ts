import { create } from 'zustand'
import { taskIdOf, withdrawFrom, type ChatMessage } from '../../../../../../shared/conversation'
import { changeConversation, conversationById } from '../../../../../stores/conversations/conversationStore'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'
import { checkpointStore } from '../../../../../stores/tasks/checkpointStore'
import { removeTasks, useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { doubtAbout } from '../../files/changeKind'
import { type OpenChange, undoChanges, type UndoOutcome } from '../../files/undoChanges'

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
  const taskIds = gone.flatMap((message) => taskIdOf(message) ?? [])
  removeTasks(taskIds)
  void checkpointStore.clearTasks(conversationId, taskIds)
  finish?.()
}

function messagesOf({ conversationId, messageId }: Withdrawal): ChatMessage[] {
  const messages = conversationById(conversationId)?.messages ?? []
  const from = messages.findIndex(({ id }) => id === messageId)
  return from < 0 ? [] : messages.slice(from)
}

/** A file that tasks among the messages have changed, with what stands of that. */
export interface ChangedFile {
  path: string
  changes: OpenChange[]
  canUndo: boolean
  /** Why it may be somebody else's change. */
  doubt?: string
}

export function changedFiles(withdrawal: Withdrawal, tasks: readonly AgentTask[]): ChangedFile[] {
  const files = new Map<string, OpenChange[]>()
  for (const { taskId, change } of openChanges(withdrawal, tasks)) {
    const path = change.filePath.replaceAll('\\', '/')
    files.set(path, [...(files.get(path) ?? []), { taskId, change }])
  }
  const all = [...files].map(([path, changes]): ChangedFile => ({
    ...{ path, changes },
    canUndo: changes.every(({ change }) => change.backupId !== ''),
    doubt: changes.map(({ change }) => doubtAbout(change)).find((doubt) => doubt !== undefined),
  }))
  // What came and went again needs no decision.
  return all.filter(({ changes }) => !changes[0]!.change.isNewFile || !changes.at(-1)!.change.isDeletedFile)
}

/** Puts files back as they were before the tasks, but for those in `left`. */
export async function restoreFiles(withdrawal: Withdrawal, left: ReadonlySet<string>): Promise<UndoOutcome> {
  const { tasks } = useTaskStore.getState()
  const kept = new Set(changedFiles(withdrawal, tasks).flatMap(({ path, canUndo }) => (canUndo ? [] : path)))
  const chosen = openChanges(withdrawal, tasks).filter(({ change: { filePath, backupId } }) => {
    const path = filePath.replaceAll('\\', '/')
    return backupId && !left.has(path) && !kept.has(path)
  })
  return undoChanges(chosen, true)
}

/** What tasks among the messages have changed and nobody has put back since, the oldest first. */
function openChanges(withdrawal: Withdrawal, tasks: readonly AgentTask[]): OpenChange[] {
  return messagesOf(withdrawal).flatMap((message) => {
    const { id: taskId = '', fileChanges = [] } = tasks.find(({ id }) => id === taskIdOf(message)) ?? {}
    return fileChanges.filter(({ resolved }) => !resolved).map((change) => ({ taskId, change }))
  })
}
