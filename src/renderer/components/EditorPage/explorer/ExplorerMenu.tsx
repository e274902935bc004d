/*
 * Builds the context menu for one row of the file tree, or for the open folder itself. What is
 * offered depends on the kind of entry, on whether it is the root, on the program's clipboard and
 * on a file picked earlier for comparison. File operations are handed to the explorer's actions,
 * while comparisons go back to the parent through callbacks, because the menu doesn't outlive its
 * own closing and can't keep the picked file itself.
 */
import { keysLabel } from '../../../../bridge/menuBar/menuKeys'
import { sendPageEvent } from '../../../pageEvents'
import { openOutside, showInFolder } from '../../controls/files/openOutside'
import { ContextMenu } from '../../controls/overlays/ContextMenu'
import { MenuItem } from '../../controls/overlays/Menu'
import { ExtensionEntries } from '../extensions/menu/ExtensionEntries'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { parentOf } from '../../../fileTypes/paths'
import { copyPaths } from './actions/copyPaths'
import { deleteEntries, startCreating, startRenaming } from './actions/entries'
import { openEntry } from './actions/openEntry'
import type { Compared } from './Comparison'
import type { EntryRow } from './tree/rows'
import { entriesForCommand } from './tree/selection'
import { paste, putInClipboard, useClipboard } from './actions/transfer'
import { useTree } from './tree/useTree'

/**
 * Comparing takes two visits to the menu. With toCompare undefined, the menu of a.ts offers to
 * pick it. Afterwards the menu of a.ts shows a check mark and choosing it again clears the pick,
 * whereas the menu of b.ts offers the comparison and reports the files as [a.ts, b.ts], the picked
 * one first. Folders get neither item.
 */
interface ExplorerMenuProps {
  at: { clientX: number; clientY: number }
  /** The folder itself if the user clicked beside its entries. */
  entry: EntryRow
  /** The file that another one shall be compared with. */
  toCompare?: string
  /**
   * Undefined withdraws the file that was picked before.
   */
  onSelectToCompare(path: string | undefined): void
  onCompare(compared: Compared): void
  onClose(): void
}

/** The context menu of an entry. Its commands apply to all selected entries if this one is selected. */
export function ExplorerMenu({
  at,
  entry,
  toCompare,
  onSelectToCompare,
  onCompare,
  onClose,
}: ExplorerMenuProps) {
  // For a file, pasting goes to its parent folder; for a folder, into the folder itself. Cutting,
  // copying and deleting pass the path through entriesForCommand, so that they can cover a whole
  // selection.
  const { kind, path, name } = entry
  // The root is no row of the tree, so it can't be cut, copied, renamed or deleted from here.
  // Copying its path also bypasses entriesForCommand and passes the entry directly; otherwise the
  // command would depend on the selection instead of the folder that was clicked.
  const isRoot = useTree(({ root }) => path === root)
  // This looks at the program's own clipboard of entries, not at the system's. With no entries in
  // it, the paste item is left out.
  const canPaste = useClipboard(({ paths }) => paths.length > 0)
  const isMac = hostApi.platform === 'darwin'
  // The labels only display the shortcuts. The keys themselves are handled outside this menu, so a
  // changed shortcut has to be changed in both places.
  const keys = (text: string) => keysLabel(text, isMac)
  return (
    <ContextMenu at={at} onClose={onClose}>
      {kind === 'folder' ? (
        <>
          <MenuItem icon="File" label="新建文件" onChoose={() => void startCreating('file', path)} />
          <MenuItem icon="Folder" label="新建文件夹" onChoose={() => void startCreating('folder', path)} />
        </>
      ) : (
        <>
          <MenuItem label="打开" onChoose={() => void openEntry(entry)} />
          <MenuItem label="打开方式..." onChoose={() => void openOutside(path)} />
        </>
      )}
      <hr />
      {kind === 'file' && (toCompare === undefined || toCompare === path) && (
        <MenuItem
          label={toCompare === path ? '✓ 选择以进行比较' : '选择以进行比较'}
          onChoose={() => onSelectToCompare(toCompare === path ? undefined : path)}
        />
      )}
      {kind === 'file' && toCompare !== undefined && toCompare !== path && (
        <MenuItem
          label={`与「${fileNameOf(toCompare)}」比较`}
          onChoose={() => onCompare({ files: [toCompare, path] })}
        />
      )}
      <MenuItem
        label={isMac ? '在 Finder 中显示' : '在资源管理器中显示'}
        onChoose={() => void showInFolder(path)}
      />
      {kind === 'file' && (
        <>
          <MenuItem label="打开时间线" onChoose={() => onCompare({ historyOf: path })} />
          <MenuItem label="添加到 AI 对话" onChoose={() => sendPageEvent('ai-chat:add', { path, name })} />
        </>
      )}
      <hr />
      {!isRoot && (
        <>
          <MenuItem
            label="剪切"
            value={keys('CmdOrCtrl+X')}
            onChoose={() => putInClipboard(entriesForCommand(path), 'move')}
          />
          <MenuItem
            label="复制"
            value={keys('CmdOrCtrl+C')}
            onChoose={() => putInClipboard(entriesForCommand(path), 'copy')}
          />
        </>
      )}
      {canPaste && (
        <MenuItem
          label="粘贴"
          value={keys('CmdOrCtrl+V')}
          onChoose={() => void paste(kind === 'folder' ? path : parentOf(path))}
        />
      )}
      <MenuItem
        label="复制路径"
        value={keys('CmdOrCtrl+Alt+C')}
        onChoose={() => void copyPaths(isRoot ? [entry] : entriesForCommand(path))}
      />
      {!isRoot && (
        <>
          <MenuItem
            label="复制相对路径"
            value={keys('CmdOrCtrl+Alt+Shift+C')}
            onChoose={() => void copyPaths(entriesForCommand(path), true)}
          />
          <hr />
          <MenuItem label="重命名..." value="F2" onChoose={() => startRenaming(path)} />
          <MenuItem
            label="删除"
            value={isMac ? '⌘⌫' : 'Delete'}
            isDanger
            onChoose={() => void deleteEntries(entriesForCommand(path))}
          />
        </>
      )}
      <ExtensionEntries entry={entry} />
    </ContextMenu>
  )
}
