/*
 * Shows the open folder as a tree under a header with a refresh button. An effect hands the
 * folder's path to the tree store; Rows reads that store, flattens it with rowsOf and lets
 * VirtualList draw the result.
 */
import { useEffect, useMemo } from 'react'
import { IconButton } from '../../controls/buttons/Button'
import { Nothing } from '../../controls/lists/Nothing'
import { VirtualList } from '../../controls/lists/VirtualList'
import { onFilesChanged } from '../folder/changes'
import { useFolder } from '../folder/useFolder'
import { rowsOf } from './rows'
import { ROW_HEIGHT, TreeRow } from './TreeRow'
import { followChanges, refreshTree, showRoot, useTree } from './useTree'
import './explorer.css'

/** The open folder's files. */
export function FileExplorer() {
  const path = useFolder(({ folder }) => folder?.path)
  useEffect(() => {
    if (path) void showRoot(path)
    // Returning the unsubscribe function drops this listener on unmount and before the effect runs
    // for another path, so listeners don't pile up.
    return onFilesChanged((_, cameOrWent) => void followChanges(cameOrWent))
  }, [path])
  return (
    <div className="explorer">
      <header>
        <h2>资源管理器</h2>
        <IconButton icon="RefreshCw" size={14} label="刷新" onClick={() => void refreshTree()} />
      </header>
      <Rows />
    </div>
  )
}

function Rows() {
  const tree = useTree()
  const rows = useMemo(() => rowsOf(tree), [tree])
  const [first] = rows
  if (!first) return null // it is being read
  // rowsOf stops at a root that is empty or unreadable, so its note is then the sole row; notes of
  // deeper folders stay in the list.
  if (first.kind === 'note' && first.path === tree.root)
    return <Nothing icon="Inbox" title={first.text === '空目录' ? '空项目' : first.text} />
  return (
    <VirtualList items={rows} rowHeight={ROW_HEIGHT} role="tree" aria-label="文件">
      {(row) => <TreeRow key={row.kind === 'note' ? `${row.path} ` : row.path} row={row} />}
    </VirtualList>
  )
}
