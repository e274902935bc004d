import { useRef, useState } from 'react'
import type { RecentWorkspace } from '../../../../shared/hostApi/workspace'
import type { Conversation } from '../../../stores/conversations'
import { Icon } from '../../../theme/Icon'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { chooseFolder } from '../chatStore'

const MOST_RECENT = 6

/** The folder that the conversation works in; a recent one or any other can be chosen. */
export function FolderPicker({ conversation }: { conversation: Conversation }) {
  const { id, workspacePath, workspaceName } = conversation
  const [recent, setRecent] = useState<RecentWorkspace[]>([])
  const button = useRef<HTMLButtonElement>(null)
  const menu = useRef<HTMLDivElement>(null)

  const choose = (folder: Workspace | null) => {
    menu.current?.hidePopover()
    chooseFolder(id, folder)
    if (folder) void hostApi.workspace.addRecent(folder.path, folder.name)
  }
  const browse = async () => {
    menu.current?.hidePopover()
    const folder = await hostApi.workspace.chooseFolder()
    if (folder) choose(folder)
  }
  const place = async () => {
    const { left = 0, top = 0 } = button.current?.getBoundingClientRect() ?? {}
    Object.assign(menu.current!.style, { left: `${left}px`, bottom: `${innerHeight - top + 6}px` })
    setRecent((await hostApi.workspace.getRecent()).slice(0, MOST_RECENT))
  }
  return (
    <>
      <button
        ref={button}
        type="button"
        className="composer-chip composer-folder"
        popoverTarget={`folders-${id}`}
        title={workspacePath ?? '选择智能体工作的文件夹'}
      >
        <Icon name="Folder" size={14} />
        <span>{workspaceName ?? workspacePath ?? '选择文件夹'}</span>
      </button>
      <div
        ref={menu}
        id={`folders-${id}`}
        className="popup-menu composer-menu"
        popover="auto"
        onBeforeToggle={(event) => event.newState === 'open' && void place()}
        onToggle={(event) => event.newState === 'open' && menu.current?.querySelector('button')?.focus()}
      >
        {recent.map(({ path, name }) => (
          <button
            key={path}
            type="button"
            aria-current={path === workspacePath}
            onClick={() => choose({ path, name })}
          >
            <span>{name}</span>
            <small>{path}</small>
          </button>
        ))}
        {recent.length > 0 && <hr />}
        <button type="button" onClick={browse}>
          选择其他文件夹…
        </button>
        {workspacePath && (
          <button type="button" onClick={() => choose(null)}>
            不使用文件夹
          </button>
        )}
      </div>
    </>
  )
}
