/*
 * Draws one row of the explorer's tree: an entry, a note, or the field for a new entry's name. An
 * entry's row reads the tree, tab, selection, clipboard and drop stores through selectors that
 * reduce the state to what concerns its own path, so it re-renders when that result changes and
 * not on every change of a store. Clicks and drags are handed to the action functions. A typed
 * name goes to `applyName`, and closing the field clears `naming` in the tree store.
 */
import { memo, type MouseEvent } from 'react'
import { useTabs } from '../tabs/useTabs'
import { Icon } from '../../../theme/Icon'
import { parentOf } from '../../../fileTypes/paths'
import { dragOver, drop, startDragging, stopDragging, useDropFolder } from './actions/dragging'
import { applyName } from './actions/entries'
import { NameField } from './NameField'
import { openEntry } from './actions/openEntry'
import type { EntryRow, Row } from './tree/rows'
import { select, selectTo, toggleSelected, useSelection } from './tree/selection'
import { useClipboard } from './actions/transfer'
import { TreeIcon } from './TreeIcon'
import { isCommand } from './treeKeys'
import { useTree, type Naming } from './tree/useTree'

export const ROW_HEIGHT = 24
const INDENT_PX = 16

/**
 * Level 0 starts at 12 px, level 2 at 12 + 2 * 16 = 44 px.
 */
const indentOf = (level: number) => ({ paddingLeft: 12 + level * INDENT_PX })

export const rowId = (path: string) => `tree ${path}`

/**
 * `memo` compares the row object by identity. `rowsOf` returns the same objects until the tree's
 * state changes, so a parent that renders for another reason doesn't render these rows again.
 */
export const TreeRow = memo(function TreeRow({ row }: { row: Row }) {
  if (row.kind === 'new') return <NewEntry level={row.level} />
  if (row.kind !== 'note') return <Entry entry={row} />
  return (
    <p className="tree-note" style={indentOf(row.level)} title={row.text}>
      {row.text}
    </p>
  )
})

function Entry({ entry }: { entry: EntryRow }) {
  const { kind, path, name, level } = entry
  const isFolder = kind === 'folder'
  const isUnfolded = useTree(({ unfolded }) => isFolder && unfolded.has(path))
  // The selector returns the stored object or null and never builds a new one, because its result
  // is compared by identity. `EntryName` relies on that identity too.
  const naming = useTree(({ naming }) => (naming?.kind === 'rename' && naming.path === path ? naming : null))
  const isActive = useTabs(
    ({ tabs, activeTabId }) => !isFolder && tabs.find(({ id }) => id === activeTabId)?.path === path,
  )
  const isSelected = useSelection(({ selected }) => selected.has(path))
  const isCurrent = useSelection(({ current }) => current === path)
  const isRevealed = useSelection(({ revealed }) => revealed === path)
  const isCut = useClipboard(({ paths, transfer }) => transfer === 'move' && paths.includes(path))
  // Dragging over a file targets its parent folder, so the files directly in that folder are
  // marked together with the folder's own row. Subfolders aren't marked.
  const isDropTarget = useDropFolder(
    ({ folder }) => folder === path || (!isFolder && folder === parentOf(path)),
  )

  const onClick = (event: MouseEvent) => {
    // A click with a modifier changes the selection and returns before anything is opened or
    // folded. The command key is checked first, so it wins if Shift is held as well.
    if (isCommand(event)) return toggleSelected(path)
    if (event.shiftKey) return selectTo(path)
    select(path)
    void openEntry(entry)
  }
  // `revealed` is cleared when the animation ends; otherwise revealing the same entry again would
  // change nothing in the store and the highlight would not start anew.
  return (
    <div
      id={rowId(path)}
      className="tree-row"
      role="treeitem"
      aria-level={level + 1}
      aria-expanded={isFolder ? isUnfolded : undefined}
      aria-selected={isSelected}
      aria-current={isActive || undefined}
      data-current={isCurrent || undefined}
      data-revealed={isRevealed || undefined}
      data-cut={isCut || undefined}
      data-drop={isDropTarget || undefined}
      title={path}
      style={indentOf(level)}
      draggable={!naming}
      onClick={onClick}
      onAnimationEnd={() => useSelection.setState({ revealed: null })}
      onDragStart={(event) => startDragging(event, entry)}
      onDragEnd={stopDragging}
      onDragOver={(event) => dragOver(event, entry)}
      onDrop={(event) => void drop(event, entry)}
    >
      <span className="tree-caret">{isFolder && <Icon name="ChevronRight" size={12} />}</span>
      <TreeIcon name={name} isFolder={isFolder} isOpen={isUnfolded} />
      {naming ? <EntryName naming={naming} initial={name} label="新名称" /> : <span>{name}</span>}
    </div>
  )
}

/** The row in which the user types the name of a new entry. */
function NewEntry({ level }: { level: number }) {
  const naming = useTree(({ naming }) => naming)
  // Past this check `naming` is a creation, so its kind is 'file' or 'folder' and it has a parent.
  if (!naming || naming.kind === 'rename') return null
  const isFolder = naming.kind === 'folder'
  return (
    <div className="tree-row" style={indentOf(level)}>
      <span className="tree-caret" />
      <Icon name={isFolder ? 'Folder' : 'File'} size={15} />
      <EntryName naming={naming} label={isFolder ? '目录名' : '文件名'} />
    </div>
  )
}

interface EntryNameProps {
  naming: Naming
  initial?: string
  label: string
}

function EntryName({ naming, initial, label }: EntryNameProps) {
  const close = (isLeft: boolean) => {
    // Another naming may have started while `applyName` was still running. Comparing the objects
    // keeps the old field from closing the new one.
    if (useTree.getState().naming === naming) useTree.setState({ naming: null })
    // The field is about to disappear, so the tree takes the focus and keeps receiving keys. If
    // the user has already moved elsewhere, the focus stays there.
    if (!isLeft) document.querySelector<HTMLElement>('.explorer [role="tree"]')?.focus()
  }
  return (
    <NameField initial={initial} label={label} onName={(name) => applyName(naming, name)} onClose={close} />
  )
}
