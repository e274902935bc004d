import { pathIn } from '../folder/paths'
import type { Tree } from './useTree'

interface Place {
  /** How deep it lies; the root's own entries at 0. */
  level: number
  path: string
}

export interface EntryRow extends Place {
  kind: 'folder' | 'file'
  name: string
}

/** Says why nothing is listed in a folder. */
interface NoteRow extends Place {
  kind: 'note'
  text: string
}

export type Row = EntryRow | NoteRow

/** What the explorer shows, from top to bottom. */
export function rowsOf({ root, read, unfolded }: Tree): Row[] {
  const rows: Row[] = []
  const list = (folder: string, level: number) => {
    const content = read.get(folder)
    if (!content) return
    const note = (text: string) => rows.push({ kind: 'note', path: folder, level, text })
    if ('error' in content) return note(`无法读取：${content.error}`)
    const { folders, files } = content
    if (folders.length + files.length === 0) return note('空目录')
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
