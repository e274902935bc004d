import type JSZip from 'jszip'
import type { ShownDocument } from '../../../base/documents/readWord'
import { type ShownLine, textOfBlocks } from '../../../base/documents/shownLines'
import { replaceText } from '../../files/edits/replaceText'
import { ChangedDocument } from './ChangedDocument'

export interface TextReplacement {
  oldString: string
  newString: string
  replaceAll: boolean
}

/**
 * Replaces a text in a Word file or on slides, as their reading shows it. All else in the file stays as it is.
 * @returns how many places have changed
 */
export function replaceShownText(
  file: JSZip,
  { blocks, parts }: ShownDocument,
  { oldString, newString, replaceAll }: TextReplacement,
): number {
  const lines = blocks.flat().filter(({ text }) => text.trim())
  const bare = lines.map((line) => ({ ...line, text: line.text.slice(line.prefix.length) }))
  const [old, fresh] = [withoutGaps(oldString), withoutGaps(newString)]
  const shown = [lines, bare].find((form) => textOf(form).includes(old))
  if (!shown) requireNear(textOfBlocks(blocks), oldString, newString)
  const form = shown ?? lines
  const before = textOf(form)
  const { text, replaced } = replaceText(before, old, withSameEnds(before, old, fresh), replaceAll)
  const changed = new ChangedDocument(
    parts,
    lines.flatMap(({ contents = [] }) => contents),
  )
  changed.changeLines(
    form,
    text.split('\n').filter((line) => line.trim()),
  )
  for (const [name, xml] of changed.finish()) file.file(name, xml)
  return replaced
}

const textOf = (lines: readonly ShownLine[]): string => lines.map(({ text }) => text).join('\n')

/** Empty lines only set paragraphs apart where they are read. */
const withoutGaps = (text: string): string => text.replace(/\r\n/g, '\n').replace(/\n(?:[ \t]*\n)+/g, '\n')

/**
 * A line end that only the replaced text has at its end or beginning was left out by chance: without it, two paragraphs
 * would run together. Where whole lines are deleted, their line ends go, too.
 */
function withSameEnds(text: string, old: string, fresh: string): string {
  const place = text.indexOf(old)
  const isWhole =
    !fresh.trim() &&
    (old.startsWith('\n') || place === 0 || text[place - 1] === '\n') &&
    (old.endsWith('\n') || place + old.length === text.length || text[place + old.length] === '\n')
  if (isWhole || place < 0) return fresh
  const start = old.startsWith('\n') && !fresh.startsWith('\n') ? '\n' : ''
  const end = old.endsWith('\n') && !fresh.endsWith('\n') ? '\n' : ''
  return start + fresh + end
}

/** Throws what helps to copy the text, with the lines counted as they are read. */
const requireNear = (text: string, old: string, fresh: string) => void replaceText(text, old, fresh, false)
