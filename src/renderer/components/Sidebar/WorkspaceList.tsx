/*
 * Renders the sidebar section for folders: a header row that opens and closes it, a menu for
 * adding a folder, and a block of rows per folder. The conversation summaries and the recently
 * opened folders are merged by byWorkspace into groups, which feed both the rows and the badge on
 * the header. The parent holds whether the section is open, so this component can only ask for a
 * change through onToggle. Both menu items go through add and end in onOpenFolder.
 */
import { useMemo } from 'react'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { useRecentWorkspaces } from '../../stores/useRecentWorkspaces'
import { ListRow } from '../controls/lists/ListRow'
import { cloneRepository } from '../controls/files/cloneRepository'
import { IconMenuButton, MenuItem } from '../controls/overlays/Menu'
import { byWorkspace } from './conversationLists'
import { RunStateBadge } from '../controls/conversations/RunStateBadge'
import type { Conversations } from './useConversations'
import { urgentState } from '../controls/conversations/useRunStates'
import { WorkspaceRows } from './WorkspaceRows'

interface WorkspaceListProps {
  conversations: Conversations
  /**
   * The header is marked as current only while the section is closed.
   */
  isCurrent: boolean
  isOpen: boolean
  onToggle(): void
  onShowChat(): void
  /** Has the chat work in that folder. */
  onOpenFolder(folder: Workspace): void
  onForgetFolder(path: string): void
}

/** The folders that the user works in, each with its conversations. */
export function WorkspaceList(props: WorkspaceListProps) {
  const { conversations, isCurrent, isOpen, onToggle, onShowChat, onOpenFolder, onForgetFolder } = props
  const { summaries, runStates } = conversations
  const recent = useRecentWorkspaces()
  // The fallback for a list not yet read sits inside the memo, so it doesn't count as a changed
  // dependency and force a new grouping.
  const groups = useMemo(() => byWorkspace(summaries ?? [], recent), [summaries, recent])
  const add = async (choose: () => Promise<Workspace | null>) => {
    const folder = await choose()
    // Null means that no folder came out of the choice; the section then stays as it was.
    if (!folder) return
    onOpenFolder(folder)
    // onToggle flips the state, so calling it on an open section would hide the folder just added.
    if (!isOpen) onToggle()
  }
  return (
    <section>
      <ListRow
        icon="Folder"
        label="工作空间"
        isCurrent={isCurrent && !isOpen}
        isExpanded={isOpen}
        onOpen={onToggle}
      >
        {!isOpen && (
          <RunStateBadge
            state={urgentState(
              groups.flatMap((group) => group.conversations),
              runStates,
            )}
          />
        )}
        <IconMenuButton
          icon="Plus"
          label="添加工作空间"
          menu={
            <>
              <MenuItem
                icon="FolderOpen"
                label="打开文件夹"
                onChoose={() => void add(() => hostApi.workspace.openFolder())}
              />
              <MenuItem icon="Download" label="克隆 Git 仓库" onChoose={() => void add(cloneRepository)} />
            </>
          }
        />
      </ListRow>
      {isOpen && summaries && (
        <div className="sidebar-rows">
          {groups.length === 0 && <p>暂无工作空间</p>}
          {groups.map((group) => (
            <WorkspaceRows
              key={group.path}
              group={group}
              conversations={conversations}
              onShowChat={onShowChat}
              onOpen={() => onOpenFolder({ path: group.path, name: group.name })}
              onForget={() => onForgetFolder(group.path)}
            />
          ))}
        </div>
      )}
    </section>
  )
}
