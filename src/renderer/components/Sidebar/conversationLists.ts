import type { ConversationSummary } from '../../../shared/conversation'
import type { RecentWorkspace } from '../../../shared/hostApi/workspace'

/** The conversations in one folder, which may be none. */
export interface WorkspaceGroup {
  path: string
  name: string
  /** When something last happened there. */
  time: number
  conversations: ConversationSummary[]
}

/** The conversations that belong to no folder, newest first. */
export const withoutWorkspace = (summaries: ConversationSummary[]): ConversationSummary[] =>
  newestFirst(summaries.filter(({ workspacePath }) => !workspacePath))

/** The others by folder, and the folders that were opened lately, newest first. */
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
