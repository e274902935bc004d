import type { FoundFiles } from '../../../../shared/hostApi/workspace'
import { fuzzyMatch, fuzzyScore } from '../../../../shared/fuzzyMatch'
import { keysLabel } from '../../../../bridge/menuBar/menuKeys'
import type { TextRange } from '../../controls/Marked'
import { activeEditor } from '../editor/editorActions'
import { openPathInTab } from '../tabs/openFile'
import type { PaletteCommand } from '../layout/pickFrom'

const MOST_SHOWN = 80
/** Puts what only its category fits below the rest. */
const CATEGORY_ONLY = -60

/** A row of the palette. */
export interface PaletteEntry {
  key: string
  label: string
  /** The letters of the label that were asked for. */
  marks: TextRange[]
  category?: string
  shortcut?: string
  /** Where a file lies. */
  place?: string
  run(): unknown
}

export function commandEntries(commands: PaletteCommand[], query: string): PaletteEntry[] {
  const scored = commands.flatMap(({ id, label, category, keys, run }) => {
    const positions = fuzzyMatch(label, query)
    if (!positions && !fuzzyMatch(category, query)) return []
    const shortcut = keys && keysLabel(keys, hostApi.platform === 'darwin')
    const score = positions ? fuzzyScore(label, query, positions) : CATEGORY_ONLY
    return { entry: { key: id, label, category, shortcut, run, marks: rangesOf(positions) }, score }
  })
  if (query) scored.sort((a, b) => b.score - a.score)
  return scored.slice(0, MOST_SHOWN).map(({ entry }) => entry)
}

/** At a line, if the user has typed one. */
export function fileEntries(files: FoundFiles['files'], line?: number): PaletteEntry[] {
  return files.map(({ name, path, place, positions }) => ({
    key: path,
    label: name,
    marks: rangesOf(positions),
    place: place.slice(0, -name.length - 1),
    run: () => openForTyping(path, line),
  }))
}

/** Wherever the user was before, he goes on in the file. */
async function openForTyping(path: string, line?: number): Promise<void> {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  await openPathInTab(path, undefined, line ? { line, column: 1 } : undefined)
  activeEditor()?.focus()
}

/** Letters side by side are one range. */
function rangesOf(positions: number[] = []): TextRange[] {
  const starts = positions.filter((place, index) => place !== positions[index - 1]! + 1)
  const ends = positions.filter((place, index) => place !== positions[index + 1]! - 1)
  return starts.map((start, index) => [start, ends[index]! + 1])
}
