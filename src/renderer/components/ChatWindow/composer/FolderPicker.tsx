/*
 * Shows the conversation's folder on a button whose menu offers recent folders, the system's
 * folder dialog and working without a folder. Both ways of choosing a folder end in `choose`,
 * which sets it on the conversation and then records it as recent.
 */
import type { Workspace } from '../../../../shared/hostApi/workspace'
import type { ConversationSettings } from '../../../../shared/conversation'
import { useRecentWorkspaces } from '../../../stores/useRecentWorkspaces'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { chooseFolder } from '../state/chatStore'

const MAX_RECENT = 6

/** Shows the conversation's folder, and lets the user choose another one. */
export function FolderPicker({ conversation }: { conversation: ConversationSettings }) {
  const { id, workspacePath, workspaceName } = conversation
  const recent = useRecentWorkspaces().slice(0, MAX_RECENT)

  const choose = (folder: Workspace) => {
    chooseFolder(id, folder)
    void hostApi.workspace.addRecent(folder.path, folder.name)
  }
  const browse = async () => {
    const folder = await hostApi.workspace.chooseFolder()
    // Without a folder from the dialog, the conversation keeps the one it has.
    if (folder) choose(folder)
  }
  // Giving up the folder calls `chooseFolder` with null directly, because `choose` would also
  // record a recent folder.
  const menu = (
    <>
      {recent.map(({ path, name }) => (
        <MenuItem
          key={path}
          label={name}
          detail={path}
          isCurrent={path === workspacePath}
          onChoose={() => choose({ path, name })}
        />
      ))}
      {recent.length > 0 && <hr />}
      <MenuItem label="选择其他文件夹…" onChoose={browse} />
      {workspacePath && <MenuItem label="不使用文件夹" onChoose={() => chooseFolder(id, null)} />}
    </>
  )
  // The label prefers the name, then the path, then the invitation to choose.
  return (
    <MenuButton
      kind="quiet"
      icon="Folder"
      className="composer-folder"
      title={workspacePath ?? '选择智能体工作的文件夹'}
      menu={menu}
    >
      <span>{workspaceName ?? workspacePath ?? '选择文件夹'}</span>
    </MenuButton>
  )
}
