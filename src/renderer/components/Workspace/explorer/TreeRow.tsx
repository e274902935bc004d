/*
 * Draws one row of the file tree, either a note or an entry. A click on an entry folds or unfolds
 * a folder, or opens a file in a tab. The row keeps no state of its own: it redraws when the tree,
 * tab or theme store changes what it reads.
 */
import { memo } from 'react'
import { FileIcon } from '../../controls/FileIcon'
import { fileBadgeFor } from '../../../fileTypes/fileIcons'
import { useIconTheme } from '../../../stores/iconTheme'
import { Icon } from '../../../theme/Icon'
import { openPathInTab } from '../tabs/openFile'
import { useActiveTab } from '../tabs/useTabs'
import type { EntryRow, Row } from './rows'
import { fold, unfold, useTree } from './useTree'

export const ROW_HEIGHT = 24
const INDENT_PX = 16

/**
 * Level 0 starts at 12 px, level 2 at 12 + 2 * 16 = 44 px.
 */
const indentOf = (level: number) => ({ paddingLeft: 12 + level * INDENT_PX })

export const TreeRow = memo(function TreeRow({ row }: { row: Row }) {
  if (row.kind !== 'note') return <Entry row={row} />
  return (
    <p className="tree-note" style={indentOf(row.level)} title={row.text}>
      {row.text}
    </p>
  )
})

function Entry({ row }: { row: EntryRow }) {
  const { path, name, level } = row
  const isFolder = row.kind === 'folder'
  // The selector yields a boolean, so unfolding another folder doesn't redraw this row through the
  // store; a file gives false without a lookup.
  const isUnfolded = useTree(({ unfolded }) => isFolder && unfolded.has(path))
  const isOpenFile = useActiveTab()?.path === path
  const open = () =>
    isFolder ? void (isUnfolded ? fold(path) : unfold(path)) : void openPathInTab(path, name)
  return (
    <div
      className="tree-row"
      role="treeitem"
      aria-level={level + 1}
      aria-expanded={isFolder ? isUnfolded : undefined}
      aria-current={isOpenFile || undefined}
      style={indentOf(level)}
      onClick={open}
    >
      <span className="tree-caret">{isFolder && <Icon name="ChevronRight" size={12} />}</span>
      <TreeIcon name={name} isFolder={isFolder} isOpen={isUnfolded} />
      <span>{name}</span>
    </div>
  )
}

interface TreeIconProps {
  name: string
  isFolder: boolean
  isOpen: boolean
}

/** As the user's theme draws it. */
function TreeIcon({ name, isFolder, isOpen }: TreeIconProps) {
  const theme = useIconTheme()
  // Without a badge, be it for the theme or for this name, FileIcon draws the entry, and any theme
  // but 'minimal' then counts as 'colored'.
  const badge = theme === 'badge' ? fileBadgeFor(name, isFolder) : undefined
  if (!badge)
    return (
      <FileIcon
        name={name}
        size={15}
        isFolder={isFolder}
        isOpen={isOpen}
        theme={theme === 'minimal' ? 'minimal' : 'colored'}
      />
    )
  return (
    <b className="tree-badge" style={{ color: `color-mix(in srgb, ${badge.color} 60%, var(--t))` }}>
      {badge.label}
    </b>
  )
}
