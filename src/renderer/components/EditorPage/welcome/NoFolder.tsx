/*
 * Offers to open a folder or a file and, if the caller passes a handler, the settings; below that
 * it tells how many tabs are already open.
 */
import { Icon } from '../../../theme/Icon'
import { Button } from '../../controls/buttons/Button'
import { openFileDialog } from '../tabs/openFile'
import { useTabs } from '../tabs/useTabs'
import { openFolderDialog } from '../folder/useFolder'

/** Shown instead of the editor until a folder is open. */
export function NoFolder({ onOpenSettings }: { onOpenSettings?(): void }) {
  // Selects the number and not the tabs themselves, because nothing else about them is drawn here.
  // At 0, the status line is left out.
  const count = useTabs(({ tabs }) => tabs.length)
  return (
    <div className="workspace-empty">
      <Icon name="FolderOpen" size={48} />
      <h1>工作空间</h1>
      <p>请从侧边栏选择一个项目文件夹打开</p>
      <div>
        <Button kind="primary" onClick={() => void openFolderDialog()}>
          打开文件夹…
        </Button>
        <Button onClick={() => void openFileDialog()}>打开文件…</Button>
        {onOpenSettings && (
          <Button icon="Settings2" title="设置（含编辑器代码主题）" onClick={onOpenSettings}>
            设置
          </Button>
        )}
      </div>
      {count > 0 && <p role="status">已打开 {count} 个文件，打开文件夹后就能看到</p>}
    </div>
  )
}
