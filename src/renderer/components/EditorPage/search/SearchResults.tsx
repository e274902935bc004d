/*
 * Shows the hits of the workspace search as a tree of file rows and match rows that is used with
 * mouse and keyboard. The hits and the folded paths live in the `useSearch` store, and `rowsOf`
 * turns them into one flat list, so folding a file simply yields a shorter list. The selection is
 * only an index into that list, kept in `Rows`. Clicks and the Enter key both end in `open`, which
 * folds a file or opens a match in a tab.
 */
import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import type { SearchHit } from '../../../../shared/hostApi/workspace'
import { Icon } from '../../../theme/Icon'
import { IconButton } from '../../controls/buttons/Button'
import { FileIcon } from '../../controls/files/FileIcon'
import { scrollToRow, VirtualList } from '../../controls/lists/VirtualList'
import { Marked } from '../../controls/Marked'
import { useFolder } from '../folder/useFolder'
import { openPathInTab } from '../tabs/openFile'
import { replaceInOneFile } from './replace'
import { rowsOf, shownPart, type FileRow, type Row } from './rows'
import { useSearch } from './useSearch'

const ROW_HEIGHT = 24
/** The width of a letter, and of the padding and the line number beside a match. */
const LETTER_PX = 7.3
const AROUND_HIT_PX = 60

export function SearchResults() {
  const found = useSearch(({ found }) => found)
  const collapsed = useSearch(({ collapsed }) => collapsed)
  const isSearching = useSearch(({ isSearching }) => isSearching)
  const folder = useFolder(({ folder }) => folder?.path ?? '')
  const isAsked = useSearch(({ query }) => query !== '')
  const rows = useMemo(() => rowsOf(found?.hits ?? [], folder, collapsed), [found, folder, collapsed])
  const note = found?.incomplete && <p className="search-note">{found.incomplete}</p>
  // Rows of the previous search stay visible while a new one runs. The key remounts the list when
  // the searched query changes, which resets the selection.
  if (rows.length > 0)
    return (
      <>
        {note}
        <Rows key={found?.options.query} rows={rows} />
      </>
    )
  // Without rows, the texts below wait for an answer, so that "nothing found" doesn't appear
  // before the search has finished.
  if (isSearching || (isAsked && !found)) return null
  return (
    <>
      <p className="search-nothing">{isAsked ? '未找到匹配结果' : '输入关键词搜索工作区内的文件'}</p>
      {note}
    </>
  )
}

function Rows({ rows }: { rows: Row[] }) {
  // -1 means that no row is selected yet; the first focus selects row 0.
  const [at, setAt] = useState(-1)
  const list = useRef<HTMLDivElement>(null)
  const [room, setRoom] = useState(0)
  // Measures how many letters fit beside a line number: a width of 430 px gives (430 - 60) / 7.3,
  // rounded down to 50. The observer also reports once when it starts, which replaces the initial
  // 0.
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) =>
      setRoom(Math.floor((entry!.contentRect.width - AROUND_HIT_PX) / LETTER_PX)),
    )
    observer.observe(list.current!)
    return () => observer.disconnect()
  }, [])
  const moveTo = (index: number) => {
    // Clamping also repairs an index that is too large after the list got shorter: from 9 in a
    // list of 5 rows, ArrowUp asks for 8 and lands on 4.
    const next = Math.max(0, Math.min(index, rows.length - 1))
    setAt(next)
    scrollToRow(list.current!, next, ROW_HEIGHT)
  }
  // Acts on the nearest file row at or above the selection, so ArrowLeft on a match folds its
  // whole file. With nothing selected the index is -1, no row is found and nothing happens.
  const fold = (isFolded: boolean) => {
    const file = rows.findLastIndex(({ kind }, index) => kind === 'file' && index <= at)
    const row = rows[file]
    if (row?.kind !== 'file' || useSearch.getState().collapsed.has(row.path) === isFolded) return
    toggle(row.path)
    // The selected match may vanish by folding, but the file row keeps its index because only rows
    // below it change.
    moveTo(file)
  }
  const keys: Record<string, () => void> = {
    ArrowDown: () => moveTo(at + 1),
    ArrowUp: () => moveTo(at - 1),
    ArrowLeft: () => fold(true),
    ArrowRight: () => fold(false),
    Home: () => moveTo(0),
    End: () => moveTo(rows.length - 1),
    Enter: () => rows[at] && open(rows[at]),
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys pressed on a button inside a row bubble up to here and must keep their own effect. Keys
    // without an entry keep their default action too.
    const act = event.target === list.current && keys[event.key]
    if (!act) return
    event.preventDefault()
    act()
  }
  return (
    <VirtualList
      ref={list}
      items={rows}
      rowHeight={ROW_HEIGHT}
      className="search-results"
      role="tree"
      aria-label="搜索结果"
      tabIndex={0}
      onFocus={() => at < 0 && setAt(0)}
      onKeyDown={onKeyDown}
    >
      {(row, index) => (
        <div
          key={row.kind === 'file' ? row.path : `${row.hit.path}:${row.hit.line}`}
          className="search-row"
          role="treeitem"
          data-kind={row.kind}
          aria-selected={index === at}
          onClick={() => {
            setAt(index)
            open(row)
          }}
        >
          {row.kind === 'file' ? <File row={row} /> : <Hit hit={row.hit} room={room} />}
        </div>
      )}
    </VirtualList>
  )
}

function File({ row: { path, name, place, count } }: { row: FileRow }) {
  const isCollapsed = useSearch(({ collapsed }) => collapsed.has(path))
  const isReplaceShown = useSearch(({ isReplaceShown }) => isReplaceShown)
  const isReplacing = useSearch(({ isReplacing }) => isReplacing)
  return (
    <>
      <Icon name={isCollapsed ? 'ChevronRight' : 'ChevronDown'} size={12} />
      <FileIcon name={name} size={14} />
      <span title={path}>{name}</span>
      <small>{place}</small>
      {isReplaceShown && (
        <IconButton
          icon="Replace"
          size={13}
          label="替换此文件中的所有匹配项"
          disabled={isReplacing}
          onClick={(event) => {
            event.stopPropagation() // prevents the row from folding
            void replaceInOneFile(path)
          }}
        />
      )}
      <data>{count}</data>
    </>
  )
}

function Hit({ hit, room }: { hit: SearchHit; room: number }) {
  return (
    <>
      <data>{hit.line}</data>
      <span title={hit.content}>
        <Marked {...shownPart(hit, room)} />
      </span>
    </>
  )
}

/**
 * Toggles a file, or opens a match with its first mark as the range. Only the mark's length is
 * used: column 1 with the mark [0, 4] ends at column 5. Without marks the range is empty.
 */
function open(row: Row): void {
  if (row.kind === 'file') return toggle(row.path)
  const { path, name, line, column, marks } = row.hit
  const [start = 0, end = 0] = marks[0] ?? []
  void openPathInTab(path, name, { line, column, end: { line, column: column + end - start } })
}

function toggle(path: string): void {
  // The set is copied because the store's subscribers and the memoized rows notice a change only
  // by a new object.
  useSearch.setState(({ collapsed }) => {
    const next = new Set(collapsed)
    // `delete` returns false if the path wasn't in the set, and only then is it added.
    if (!next.delete(path)) next.add(path)
    return { collapsed: next }
  })
}
