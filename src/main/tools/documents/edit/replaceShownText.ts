import type JSZip from 'jszip'
import type { ShownDocument } from '../../../base/documents/readWord'
import { type ShownLine, textOfBlocks } from '../../../base/documents/shownLines'
import { replaceText } from '../../edits/replaceText'
import { ChangedDocument } from './ChangedDocument'
import type { Revisions } from './Revisions'

export interface TextReplacement {
  oldString: string
  newString: string
  replaceAll: boolean
}

/**
 * Replaces text in a Word file or presentation, as shown to the model. Everything else in the file stays unchanged.
 * @returns the number of replacements
 */
export function replaceShownText(
  file: JSZip,
  { blocks, parts }: ShownDocument,
  { oldString, newString, replaceAll }: TextReplacement,
  revisions: Revisions,
): number {
  const lines = blocks.flat().filter(({ text }) => text.trim())
  const bare = lines.map((line) => ({ ...line, text: line.text.slice(line.prefix.length) }))
  const [old, fresh] = [withoutEmptyLines(oldString), withoutEmptyLines(newString)]
  const shown = [lines, bare].find((form) => textOf(form).includes(old))
  if (!shown) throwWithNearestText(textOfBlocks(blocks), oldString, newString)
  const form = shown ?? lines
  const before = textOf(form)
  const { text, replaced } = replaceText(before, old, keepLineBreaks(before, old, fresh), replaceAll)
  const changed = new ChangedDocument(
    parts,
    revisions,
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

/** Removes empty lines, which only separate paragraphs in the shown text. */
const withoutEmptyLines = (text: string): string =>
  text.replace(/\r\n/g, '\n').replace(/\n(?:[ \t]*\n)+/g, '\n')

/**
 * Adds the line break at the start or end of the old text to the new text if it is missing there; otherwise two
 * paragraphs would be joined. When whole lines are deleted, their line breaks are deleted, too.
 */
function keepLineBreaks(text: string, old: string, fresh: string): string {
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

/** Throws the error that shows the most similar text, with the line numbers that the model has seen. */
const throwWithNearestText = (text: string, old: string, fresh: string) =>
  void replaceText(text, old, fresh, false)
