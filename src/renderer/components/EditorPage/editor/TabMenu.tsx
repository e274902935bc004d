/*
 * Draws the context menu of a tab and hands each choice to a shared function. Closing works by the
 * tab's id, while the entries for the file need a path and are left out without one.
 */
import { copyToClipboard } from '../../controls/buttons/copyToClipboard'
import { showInFolder } from '../../controls/files/openOutside'
import { ContextMenu } from '../../controls/overlays/ContextMenu'
import { MenuItem } from '../../controls/overlays/Menu'
import { closeAllTabs, closeOtherTabs, closeTabsToRight, requestCloseTab } from '../tabs/closeTabs'
import type { EditorTab } from '../tabs/useTabs'

/**
 * Only the coordinates are required of the position, so the mouse event that opened the menu can
 * be passed as it is.
 */
interface TabMenuProps {
  tab: EditorTab
  at: { clientX: number; clientY: number }
  onClose(): void
}

export const TabMenu = ({ tab: { id, path }, at, onClose }: TabMenuProps) => (
  <ContextMenu at={at} onClose={onClose}>
    <MenuItem label="关闭" onChoose={() => void requestCloseTab(id)} />
    <MenuItem label="关闭其他" onChoose={() => void closeOtherTabs(id)} />
    <MenuItem label="关闭右侧" onChoose={() => void closeTabsToRight(id)} />
    <MenuItem label="全部关闭" onChoose={() => void closeAllTabs()} />
    {path && (
      <>
        <hr />
        <MenuItem label="复制路径" onChoose={() => void copyToClipboard(path)} />
        <MenuItem label="在文件夹中显示" onChoose={() => void showInFolder(path)} />
      </>
    )}
  </ContextMenu>
)
