import type { SearchHit } from '../../../../shared/hostApi/workspace'
import type { TextRange } from '../../controls/Marked'
import { parentOf, pathFrom } from '../../../fileTypes/paths'

export interface FileRow {
  kind: 'file'
  path: string
  name: string
  /** Where it lies in the open folder. */
  place: string
  count: number
}

interface HitRow {
  kind: 'hit'
  hit: SearchHit
}

export type Row = FileRow | HitRow

/** Each file with its hits below it, unless they are folded away. */
export function rowsOf(hits: SearchHit[], folder: string, collapsed: ReadonlySet<string>): Row[] {
  const files = new Map<string, SearchHit[]>()
  for (const hit of hits) files.set(hit.path, [...(files.get(hit.path) ?? []), hit])
  return [...files].flatMap(([path, hits]): Row[] => {
    const place = pathFrom(folder, parentOf(path)) ?? ''
    const file: FileRow = { kind: 'file', path, name: hits[0]!.name, place, count: hits.length }
    return collapsed.has(path) ? [file] : [file, ...hits.map((hit): HitRow => ({ kind: 'hit', hit }))]
  })
}

/** So many letters are left before the first mark: the side bar is narrow. */
const MOST_BEFORE = 10

/** The end of a line's beginning, so that what was found is in sight. */
export function shownPart({ content, marks }: SearchHit): { text: string; ranges: TextRange[] } {
  const cut = (marks[0]?.[0] ?? 0) - MOST_BEFORE
  if (cut <= 1) return { text: content, ranges: marks }
  return {
    text: `…${content.slice(cut)}`,
    ranges: marks.map(([start, end]) => [start - cut + 1, end - cut + 1]),
  }
}
