import type { SearchHit } from '../../../../shared/hostApi/workspace'
import type { TextRange } from '../../controls/Marked'
import { parentOf, pathFrom } from '../../../fileTypes/paths'

export interface FileRow {
  kind: 'file'
  path: string
  name: string
  /** The file's folder, relative to the open folder. */
  place: string
  count: number
}

interface HitRow {
  kind: 'hit'
  hit: SearchHit
}

export type Row = FileRow | HitRow

/** Returns the rows of the result list: each file, followed by its matches unless it is collapsed. */
export function rowsOf(hits: SearchHit[], folder: string, collapsed: ReadonlySet<string>): Row[] {
  const files = new Map<string, SearchHit[]>()
  for (const hit of hits) files.set(hit.path, [...(files.get(hit.path) ?? []), hit])
  return [...files].flatMap(([path, hits]): Row[] => {
    const place = pathFrom(folder, parentOf(path)) ?? ''
    const file: FileRow = { kind: 'file', path, name: hits[0]!.name, place, count: hits.length }
    return collapsed.has(path) ? [file] : [file, ...hits.map((hit): HitRow => ({ kind: 'hit', hit }))]
  })
}

/** The number of characters that stay before the first match if the line doesn't fit. */
const MAX_BEFORE = 10

/** Shortens the start of a line if the first match would otherwise lie outside the `room`, in letters. */
export function shownPart({ content, marks }: SearchHit, room = 0): { text: string; ranges: TextRange[] } {
  const [start = 0, end = 0] = marks[0] ?? []
  const cut = start - MAX_BEFORE
  if (cut <= 1 || widthOf(content.slice(0, end)) <= room) return { text: content, ranges: marks }
  return {
    text: `…${content.slice(cut)}`,
    ranges: marks.map(([start, end]) => [start - cut + 1, end - cut + 1]),
  }
}

/** Returns a text's width in letters. Chinese characters are wider. */
const widthOf = (text: string): number => text.length + 0.7 * (text.match(/[\u2e80-\uffee]/g)?.length ?? 0)
