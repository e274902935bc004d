import type { ConversationSummary } from '../../../shared/conversation'
import type { RecentWorkspace } from '../../../shared/hostApi/workspace'

/** The conversations of a folder. The list may be empty. */
export interface WorkspaceGroup {
  path: string
  name: string
  /** The time of the last activity in the folder. */
  time: number
  conversations: ConversationSummary[]
}

/** Returns the conversations without a folder, the newest first. */
export const withoutWorkspace = (summaries: ConversationSummary[]): ConversationSummary[] =>
  newestFirst(summaries.filter(({ workspacePath }) => !workspacePath))

/** Groups the other conversations by folder, and adds recently opened folders. The newest come first. */
export function byWorkspace(summaries: ConversationSummary[], recent: RecentWorkspace[]): WorkspaceGroup[] {
  const groups = new Map<string, WorkspaceGroup>()
  for (const conversation of newestFirst(summaries)) {
    const { workspacePath: path, workspaceName, lastActivityAt } = conversation
    if (!path) continue
    const group = groups.get(path)
    if (group) group.conversations.push(conversation)
    else {
      const name = workspaceName || path.split('/').findLast(Boolean) || path
      groups.set(path, { path, name, time: lastActivityAt, conversations: [conversation] })
    }
  }
  for (const { path, name, time } of recent) {
    const group = groups.get(path) ?? { path, name, time, conversations: [] }
    groups.set(path, { ...group, name: name || group.name, time: Math.max(time, group.time) })
  }
  return [...groups.values()].toSorted((a, b) => b.time - a.time)
}

const newestFirst = (summaries: ConversationSummary[]) =>
  summaries.toSorted((a, b) => b.lastActivityAt - a.lastActivityAt)
