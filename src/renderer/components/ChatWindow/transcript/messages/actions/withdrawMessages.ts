import { create } from 'zustand'
import { taskIdOf, type ChatMessage, type WithdrawnPart } from '../../../../../../shared/conversation'
import { messageOf } from '../../../../../../shared/result'
import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { withdraw } from '../../../../../stores/conversations/withdrawnParts'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { showToast } from '../../../../controls/overlays/Toast'
import { doubtAbout } from '../../files/changeKind'
import { type OpenChange, undoChanges, type UndoOutcome } from '../../files/undoChanges'

/** Messages that are to go: one, and all after it. */
export interface Withdrawal {
  conversationId: string
  /** The first of them. */
  messageId: string
  reason: 'withdraw' | 'edit' | 'regenerate'
  /** What stands there then. */
  instead?: ChatMessage[]
  /** What follows once they are gone. `kept` is where the content of undone files lies. */
  finish?(gone: WithdrawnPart, kept?: string): void
}

/** The one about which the user is asked. */
export const useWithdrawal = create<{ withdrawal?: Withdrawal }>()(() => ({}))

/** Takes messages back. They can return, so the user is asked only what is to become of files that tasks have changed. */
export function withdrawMessages(withdrawal: Withdrawal): void {
  const hasFiles = changedFiles(withdrawal, useTaskStore.getState().tasks).length > 0
  if (hasFiles) useWithdrawal.setState({ withdrawal })
  else void applyRevert(withdrawal)
}

export async function applyRevert(withdrawal: Withdrawal, kept?: string): Promise<void> {
  const { conversationId, messageId, instead, finish } = withdrawal
  useWithdrawal.setState({}, true)
  try {
    const gone = await withdraw(conversationId, messageId, instead)
    if (gone) finish?.(gone, kept)
  } catch (error) {
    showToast(`没有撤回，因为存不下来：${messageOf(error)}`)
  }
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
