/*
 * Shows the open folder as a tree with a header, a context menu and the comparison dialog. The
 * tree, the selection and the open folder live in shared stores, which the rows, keyboard handling
 * and actions read and change; the component itself keeps just the open menu and the state of a
 * comparison. Opening a folder loads its root, and file changes refresh the tree afterwards.
 * Copying and pasting by keyboard go through the browser's clipboard events, so that paths and
 * files can be exchanged with other programs.
 */
import {
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type ClipboardEvent,
  type MouseEvent,
  type RefObject,
} from 'react'
import { IconButton } from '../../controls/buttons/Button'
import { EmptyState } from '../../controls/lists/EmptyState'
import { scrollToRow, VirtualList } from '../../controls/lists/VirtualList'
import { onFilesChanged } from '../folder/fileChanges'
import { parentOf } from '../../../fileTypes/paths'
import { useFolder } from '../folder/useFolder'
import { useIconThemeOfExtensions } from '../extensions/themeIcons'
import { SideHeader } from '../layout/SideHeader'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { Comparison, type Compared } from './Comparison'
import { dragLeave, dragOver, drop } from './actions/dragging'
import { startCreating } from './actions/entries'
import { ExplorerMenu } from './ExplorerMenu'
import { setHiddenShown, useHiddenShown } from '../folder/hiddenFiles'
import { isEntry, rowsOf, type EntryRow, type Row } from './tree/rows'
import { currentEntry, entriesShown, entriesForCommand, select, useSelection } from './tree/selection'
import { copyFromOutside, paste, putInClipboard, type Transfer } from './actions/transfer'
import { onTreeKey } from './treeKeys'
import { ROW_HEIGHT, rowId, TreeRow } from './TreeRow'
import { refreshChanged, refreshTree, showRoot, useTree } from './tree/useTree'
import './explorer.css'

/** The file tree of the open folder. */
export function FileExplorer() {
  const folder = useFolder(({ folder }) => folder)
  const path = folder?.path
  const [menu, setMenu] = useState<{ at: MouseEvent; entry: EntryRow }>()
  useIconThemeOfExtensions()
  // Kept here rather than in the menu, which is unmounted between picking the first file and
  // choosing the second.
  const [toCompare, setToCompare] = useState<string>()
  const [compared, setCompared] = useState<Compared>()
  // The effect depends on the path alone, so a new folder object with the same path doesn't load
  // the root again. What onFilesChanged returns serves as the cleanup and ends the listening.
  useEffect(() => {
    if (path) void showRoot(path)
    return onFilesChanged((_, createdOrRemoved) => void refreshChanged(createdOrRemoved))
  }, [path])
  // The hooks above have to run on every render, so this return can't move up before them.
  if (!folder) return null

  const openMenu = (event: MouseEvent) => {
    event.preventDefault()
    // The click may land on an icon or label inside a row, so the nearest tree item is looked up.
    // Its element id is then matched against the ids of the shown entries. Beside the rows there
    // is no such item, and the menu is opened for the folder.
    const id = (event.target as Element).closest('[role="treeitem"]')?.id
    const entry = entriesShown().find(({ path }) => rowId(path) === id)
    // An entry outside the selection is selected first, so that the menu's commands act on what
    // was clicked. If it is one of several selected entries, the selection stays and the commands
    // cover all of them.
    if (entry && !useSelection.getState().selected.has(entry.path)) select(entry.path)
    // The root has no row of its own, so one is made up from the folder's data. Level -1 places it
    // above the entries of the tree.
    const root: EntryRow = { kind: 'folder', level: -1, ...folder }
    setMenu({ at: event, entry: entry ?? root })
  }
  return (
    <div className="explorer">
      <Header folder={folder} />
      <div
        className="explorer-body"
        onContextMenu={openMenu}
        onDragOver={(event) => dragOver(event)}
        onDragLeave={dragLeave}
        onDrop={(event) => void drop(event)}
      >
        <Rows />
      </div>
      {menu && (
        <ExplorerMenu
          {...menu}
          toCompare={toCompare}
          onSelectToCompare={setToCompare}
          onCompare={(wanted) => {
            setCompared(wanted)
            // Opening a comparison or a timeline uses up the picked file, so the next comparison
            // starts with a new pick.
            setToCompare(undefined)
          }}
          onClose={() => setMenu(undefined)}
        />
      )}
      {compared && <Comparison compared={compared} onClose={() => setCompared(undefined)} />}
    </div>
  )
}

function Header({ folder: { path: root, name } }: { folder: Workspace }) {
  const areHiddenShown = useHiddenShown()
  const toggleHidden = () => {
    // The setting has to change before the refresh, which reads the tree again under the new
    // setting.
    setHiddenShown(!areHiddenShown)
    void refreshTree()
  }
  return (
    <SideHeader title="资源管理器" detail={name}>
      <IconButton
        icon="FilePlus"
        size={15}
        label="新建文件"
        onClick={() => void startCreating('file', root)}
      />
      <IconButton
        icon="FolderPlus"
        size={15}
        label="新建文件夹"
        onClick={() => void startCreating('folder', root)}
      />
      <IconButton icon="RefreshCw" size={14} label="刷新" onClick={() => void refreshTree()} />
      <IconButton
        icon={areHiddenShown ? 'Eye' : 'EyeOff'}
        size={15}
        label="显示隐藏的文件"
        aria-pressed={areHiddenShown}
        onClick={toggleHidden}
      />
    </SideHeader>
  )
}

function Rows() {
  const rows = useTree(rowsOf)
  const root = useTree(({ root }) => root)
  const current = useSelection(({ current }) => current)
  const list = useRef<HTMLDivElement>(null)
  useScrollToEntry(list)

  const [first] = rows
  if (!first) return null // the folder is still being read
  // A note that bears the root's path stands for the whole folder, so it fills the panel in place
  // of the list. The text for an empty directory is reworded for a project; other notes are shown
  // as they are.
  if (first.kind === 'note' && first.path === root)
    return <EmptyState icon="Inbox" title={first.text === '空目录' ? '空项目' : first.text} />
  return (
    <VirtualList
      ref={list}
      items={rows}
      rowHeight={ROW_HEIGHT}
      role="tree"
      aria-label="文件"
      aria-multiselectable
      aria-activedescendant={current ? rowId(current) : undefined}
      tabIndex={0}
      onKeyDown={onTreeKey}
      onCopy={(event) => copyOrCut(event, 'copy')}
      onCut={(event) => copyOrCut(event, 'move')}
      onPaste={pasteFromEvent}
    >
      {(row) => <TreeRow key={isEntry(row) ? row.path : `${row.path} ${row.kind}`} row={row} />}
    </VirtualList>
  )
}

/** Scrolls to the current entry, to one that should be revealed, or to the field for a new name. */
function useScrollToEntry(list: RefObject<HTMLElement | null>): void {
  const current = useSelection(({ current }) => current)
  const revealed = useSelection(({ revealed }) => revealed)
  const isNew = useTree(({ naming }) => naming !== null && naming.kind !== 'rename')
  // A layout effect scrolls before the browser paints, so the list doesn't appear at the old
  // position first.
  useLayoutEffect(() => {
    // An entry to be revealed takes precedence over the current one, and the field for a new name
    // over both.
    const path = revealed ?? current
    const isWanted = (row: Row) => (isNew ? row.kind === 'new' : isEntry(row) && row.path === path)
    // The rows are read without subscribing to them. Expanding a folder therefore doesn't scroll
    // back to the current entry; just a change of the listed dependencies does.
    const at = rowsOf(useTree.getState()).findIndex(isWanted)
    // The index is -1 if the wanted row isn't shown, for example inside a collapsed folder, and
    // the list then stays where it is.
    if (list.current && at >= 0) scrollToRow(list.current, at, ROW_HEIGHT, revealed !== null)
  }, [list, current, revealed, isNew])
}

/** Copies or cuts the selected entries. The system's clipboard gets their paths as text. */
function copyOrCut(event: ClipboardEvent, transfer: Transfer): void {
  const entry = currentEntry()
  // In the field for a name, copying and cutting must keep working on its text, so the event is
  // left to the browser.
  if (!entry || event.target instanceof HTMLInputElement) return
  const entries = entriesForCommand(entry.path)
  // Without this, the browser would ignore the data set below and copy the page's own selection.
  event.preventDefault()
  // Two entries become "/p/a.ts" and "/p/b.ts" on separate lines. The program's own clipboard also
  // records whether they are to be copied or moved, which the text can't express.
  event.clipboardData.setData('text/plain', entries.map(({ path }) => path).join('\n'))
  putInClipboard(entries, transfer)
}

function pasteFromEvent(event: ClipboardEvent): void {
  if (event.target instanceof HTMLInputElement) return
  const entry = currentEntry()
  // With /p/src/a.ts as the current entry the target is /p/src, with the folder /p/src it is that
  // folder, and without a current entry it is the root.
  const folder = entry?.kind === 'file' ? parentOf(entry.path) : (entry?.path ?? useTree.getState().root)
  if (!folder) return
  const { files } = event.clipboardData
  // Files in the system's clipboard come from outside and take precedence; without them, the
  // entries in the program's own clipboard are pasted.
  if (files.length === 0) void paste(folder)
  else void copyFromOutside(files, folder)
}
