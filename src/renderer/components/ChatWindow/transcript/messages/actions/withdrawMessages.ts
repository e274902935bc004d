import { create } from 'zustand'
import { taskIdOf, type ChatMessage, type WithdrawnPart } from '../../../../../../shared/conversation'
import { messageOf } from '../../../../../../shared/result'
import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { withdraw, type UndoneFile } from '../../../../../stores/conversations/withdrawnParts'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { showToast } from '../../../../controls/overlays/Toast'
import { uncertaintyOf } from '../../files/changeKind'
import { type OpenChange, undoChanges, type UndoOutcome } from '../../files/undoChanges'

/** A request to remove a message and all messages after it. */
export interface Withdrawal {
  conversationId: string
  /** The first message to remove. */
  messageId: string
  reason: 'withdraw' | 'edit' | 'regenerate'
  /** Messages that replace the removed ones. */
  instead?: ChatMessage[]
  /** Called after the removal. */
  finish?(gone: WithdrawnPart): void
}

/** The removal for which the dialog asks the user for confirmation. */
export const useWithdrawal = create<{ withdrawal?: Withdrawal }>()(() => ({}))

/** Removes messages. They can be restored, so the user is only asked if tasks have changed files. */
export function withdrawMessages(withdrawal: Withdrawal): void {
  const hasFiles = changedFiles(withdrawal, useTaskStore.getState().tasks).length > 0
  if (hasFiles) useWithdrawal.setState({ withdrawal })
  else void applyRevert(withdrawal)
}

export async function applyRevert(withdrawal: Withdrawal, undone?: UndoneFile[]): Promise<void> {
  const { conversationId, messageId, instead, finish } = withdrawal
  useWithdrawal.setState({}, true)
  try {
    const gone = await withdraw(conversationId, messageId, instead, undone)
    if (gone) finish?.(gone)
  } catch (error) {
    showToast(`没有撤回，因为存不下来：${messageOf(error)}`)
  }
}

function messagesOf({ conversationId, messageId }: Withdrawal): ChatMessage[] {
  const messages = conversationById(conversationId)?.messages ?? []
  const from = messages.findIndex(({ id }) => id === messageId)
  return from < 0 ? [] : messages.slice(from)
}

/** A file that the tasks of the removed messages have changed, with the changes that can be undone. */
export interface ChangedFile {
  path: string
  changes: OpenChange[]
  canUndo: boolean
  /** Why the change may have been made by something else. */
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
    doubt: changes.map(({ change }) => uncertaintyOf(change)).find((doubt) => doubt !== undefined),
  }))
  // Leave out files that were created and deleted again.
  return all.filter(({ changes }) => !changes[0]!.change.isNewFile || !changes.at(-1)!.change.isDeletedFile)
}

/** Restores files to their state before the tasks, except those in `left`. */
export async function restoreFiles(withdrawal: Withdrawal, left: ReadonlySet<string>): Promise<UndoOutcome> {
  const { tasks } = useTaskStore.getState()
  const kept = new Set(changedFiles(withdrawal, tasks).flatMap(({ path, canUndo }) => (canUndo ? [] : path)))
  const chosen = openChanges(withdrawal, tasks).filter(({ change: { filePath, backupId } }) => {
    const path = filePath.replaceAll('\\', '/')
    return backupId && !left.has(path) && !kept.has(path)
  })
  return undoChanges(chosen, true)
}

/** Returns the changes of the messages' tasks that weren't undone yet, oldest first. */
function openChanges(withdrawal: Withdrawal, tasks: readonly AgentTask[]): OpenChange[] {
  return messagesOf(withdrawal).flatMap((message) => {
    const { id: taskId = '', fileChanges = [] } = tasks.find(({ id }) => id === taskIdOf(message)) ?? {}
    return fileChanges.filter(({ resolved }) => !resolved).map((change) => ({ taskId, change }))
  })
}
