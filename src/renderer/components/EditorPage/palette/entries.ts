import type { FoundFiles } from '../../../../shared/hostApi/workspace'
import { fuzzyMatch, fuzzyScore } from '../../../../shared/fuzzyMatch'
import { keysLabel } from '../../../../bridge/menuBar/menuKeys'
import type { TextRange } from '../../controls/Marked'
import { activeEditor } from '../editor/editorActions'
import { pathFrom } from '../../../fileTypes/paths'
import { folderPath } from '../folder/useFolder'
import { openPathInTab } from '../tabs/openFile'
import type { Place } from '../tabs/places'
import type { FoundSymbol } from './useFoundSymbols'
import type { PaletteCommand } from '../layout/pickList'

const MAX_SHOWN = 80
/** The score of commands of which only the category matches. They are listed last. */
const CATEGORY_ONLY = -60

/** A row of the command palette. */
export interface PaletteEntry {
  key: string
  label: string
  /** The matched letters of the label. */
  marks: TextRange[]
  category?: string
  shortcut?: string
  /** The folder of a file. */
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
  return scored.slice(0, MAX_SHOWN).map(({ entry }) => entry)
}

/** Returns entries that open the files, at `line` if the user has typed one. */
export function fileEntries(files: FoundFiles['files'], line?: number): PaletteEntry[] {
  return files.map(({ name, path, place, positions }) => ({
    key: path,
    label: name,
    marks: rangesOf(positions),
    place: place.slice(0, -name.length - 1),
    run: () => openForTyping(path, line ? { line, column: 1 } : undefined),
  }))
}

/** Chinese names for the kinds of symbols, by their numbers in the language server protocol. */
const symbolKinds: Record<number, string> = {
  ...{
    2: '模块',
    3: '命名空间',
    4: '包',
    5: '类',
    6: '方法',
    7: '属性',
    8: '字段',
    9: '构造函数',
    10: '枚举',
  },
  ...{ 11: '接口', 12: '函数', 13: '变量', 14: '常量', 22: '枚举值', 23: '结构', 26: '类型参数' },
}

/** Returns entries that open the symbols' files at their places, the best matches first. */
export function symbolEntries(symbols: FoundSymbol[], query: string): PaletteEntry[] {
  const scored = symbols.map((symbol) => {
    const positions = fuzzyMatch(symbol.name, query)
    return { symbol, positions, score: positions ? fuzzyScore(symbol.name, query, positions) : CATEGORY_ONLY }
  })
  scored.sort((a, b) => b.score - a.score)
  return scored
    .slice(0, MAX_SHOWN)
    .map(({ symbol: { name, kind, path, place, container }, positions }, at) => ({
      key: `${at} ${path}`,
      label: name,
      marks: rangesOf(positions),
      category: symbolKinds[kind] ?? '符号',
      place: [container, `${relativeName(path)}:${place.line}`].filter(Boolean).join(' · '),
      run: () => openForTyping(path, place),
    }))
}

const relativeName = (path: string) => pathFrom(folderPath() ?? '', path) ?? path

/** Opens a file and focuses the editor. */
async function openForTyping(path: string, place?: Place): Promise<void> {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  await openPathInTab(path, undefined, place)
  activeEditor()?.focus()
}

/** Groups adjacent positions into ranges. */
function rangesOf(positions: number[] = []): TextRange[] {
  const starts = positions.filter((place, index) => place !== positions[index - 1]! + 1)
  const ends = positions.filter((place, index) => place !== positions[index + 1]! - 1)
  return starts.map((start, index) => [start, ends[index]! + 1])
}
