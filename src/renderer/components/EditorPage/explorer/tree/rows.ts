import { pathIn } from '../../../../fileTypes/paths'
import type { Tree } from './useTree'

interface Place {
  /** The depth in the tree; 0 for the root's entries. */
  level: number
  path: string
}

export interface EntryRow extends Place {
  kind: 'folder' | 'file'
  name: string
}

/** Explains why a folder has no entries. */
interface NoteRow extends Place {
  kind: 'note'
  text: string
}

/** The field for the name of a new entry. */
interface NewRow extends Place {
  kind: 'new'
}

export type Row = EntryRow | NoteRow | NewRow

export const isEntry = (row: Row | undefined): row is EntryRow =>
  row?.kind === 'folder' || row?.kind === 'file'

let last: { tree: Tree; rows: Row[] } | undefined

/** Returns the visible rows of the explorer, cached for the last state of the tree. */
export function rowsOf(tree: Tree): Row[] {
  if (last?.tree !== tree) last = { tree, rows: listRows(tree) }
  return last.rows
}

function listRows({ root, read, unfolded, naming }: Tree): Row[] {
  const rows: Row[] = []
  const parentOfNew = naming && naming.kind !== 'rename' ? naming.parent : null
  const list = (folder: string, level: number) => {
    const hasNewEntry = folder === parentOfNew
    if (hasNewEntry) rows.push({ kind: 'new', path: folder, level })
    const content = read.get(folder)
    if (!content) return
    const note = (text: string) => rows.push({ kind: 'note', path: folder, level, text })
    if ('error' in content) return note(`无法读取：${content.error}`)
    const { folders, files } = content
    if (folders.length + files.length === 0) return hasNewEntry || note('空目录')
    const start = pathIn(folder, '')
    for (const name of folders) {
      const path = start + name
      rows.push({ kind: 'folder', path, level, name })
      if (unfolded.has(path)) list(path, level + 1)
    }
    for (const name of files) rows.push({ kind: 'file', path: start + name, level, name })
  }
  if (root) list(root, 0)
  return rows
}
