import type { InlineRun } from '../../text/textMarks'
import type { Block } from './toBlocks'

/**
 * The role of a paragraph that isn't ordinary text: the caption of a table or image, a formula on its own line, an
 * entry of the references, a salutation, or the name and date at the end.
 */
export type ParagraphRole = 'caption' | 'formula' | 'reference' | 'address' | 'signature'

const tableCaption = /^(?:续?表|table)\s*[A-Z]?[\d一二三四五六七八九十]+(?:[-–—.．]\d+)*(?![\d%])/i
const figureCaption = /^(?:图|fig(?:ure|\.)?)\s*[A-Z]?[\d一二三四五六七八九十]+(?:[-–—.．]\d+)*(?![\d%])/i
const maxCaptionLength = 80
const dateLine = /^(?:\d{4}|[二〇零一三四五六七八九]{4})\s*年.{1,6}月.{1,6}日$/

/** Matches a line above the date of a letter that is no name, such as the list of enclosures. */
const noName = /[。；：！？，]$|^(?:此致|附件|附[:：]|抄送|联系|电话|\d+[.．、])/

/** Determines each paragraph's role from its text and position. */
export function withRoles(blocks: Block[]): Block[] {
  const shown = blocks.map((block, index) => {
    const before = blocks[index - 1]
    const next = blocks[index + 1]
    if (block.type === 'image' && isCaption(next, figureCaption)) return { ...block, caption: '' }
    if (block.type === 'table' && isCaption(next, tableCaption) && !isCaption(before, tableCaption))
      return { ...block, keepsNext: true }
    if (block.type !== 'paragraph') return block
    const isOfTable = isCaption(block, tableCaption) && (next?.type === 'table' || before?.type === 'table')
    const isOfImage = isCaption(block, figureCaption) && (before?.type === 'image' || next?.type === 'image')
    const role = isOfTable || isOfImage ? 'caption' : roleOf(block.runs, index === 0)
    return role ? { ...block, role } : block
  })
  for (const index of signatureLines(shown))
    shown[index] = { ...shown[index]!, role: 'signature' } as Extract<Block, { type: 'paragraph' }>
  return shown
}

function roleOf(runs: InlineRun[], isFirst: boolean): ParagraphRole | undefined {
  const text = textOf(runs)
  const besideFormula = textOf(runs.filter((run) => !run.formula))
  if (runs.some((run) => run.formula) && /^(?:[（(][\d.\-–]+[)）])?[.,，。]?$/.test(besideFormula.trim()))
    return 'formula'
  if (/^\[\d{1,3}\]\s*\S/.test(text)) return 'reference'
  if (
    /^敬礼[！!]?$/.test(text) ||
    (isFirst && text.length <= 30 && /[：:]$/.test(text) && !/^.方/.test(text))
  )
    return 'address'
  return undefined
}

function isCaption(block: Block | undefined, pattern: RegExp): boolean {
  if (block?.type !== 'paragraph') return false
  const text = textOf(block.runs).trim()
  return text.length <= maxCaptionLength && pattern.test(text) && !/[。；;]$/.test(text)
}

/** Returns the indexes of the date at the end of a letter and the names directly above it. */
function signatureLines(blocks: Block[]): number[] {
  const textAt = (index: number) => {
    const block = blocks[index]
    return block?.type === 'paragraph' && !block.role ? textOf(block.runs).trim() : undefined
  }
  let last = blocks.length - 1
  while (textAt(last) === '') last--
  if (!dateLine.test(textAt(last) ?? '')) return []
  const lines = [last]
  for (let index = last - 1; index >= last - 3; index--) {
    const text = textAt(index)
    if (text === undefined || text.length > 30 || noName.test(text)) break
    lines.push(index)
  }
  return lines
}

function textOf(runs: InlineRun[]): string {
  return runs.map((run) => run.text).join('')
}
