import type { Paragraph, Piece } from '../../../base/documents/readBlocks'
import { compareLines } from '../../../../shared/text/diff/compareLines'
import { textWidth } from '../text/textWidth'
import { escapeXml, type XmlEdits } from './XmlEdits'

/** Replaces the characters of a paragraph between `from` and `to`. */
export interface TextChange {
  from: number
  to: number
  text: string
}

/** Matches a word, a single other character, or a bracketed placeholder for a picture or note. */
const word = /\[[^[\]\n]*\]|(?:(?!\p{Script=Han})[\p{L}\p{N}])+(?:[.,]\d+)*|[^]/gu

/** Returns only the words that differ, so that all others keep their formatting. */
export function changedWords(before: string, after: string, offset = 0): TextChange[] {
  const old = before.match(word) ?? []
  const fresh = after.match(word) ?? []
  const places = [offset]
  for (const part of old) places.push(places.at(-1)! + part.length)
  return compareLines(old, fresh).map(({ from, to, newFrom, newTo }) => ({
    from: places[from]!,
    to: places[to]!,
    text: fresh.slice(newFrom, newTo).join(''),
  }))
}

type PlacedPiece = Piece & {
  from: number
  to: number
  /** The element's text after the change. */
  newText: string
  /** Text to insert after an element that isn't a text element itself. */
  textAfter: string
}

/** Changes only the text of a paragraph. Throws if a change would affect something other than plain text. */
export function changeParagraph(paragraph: Paragraph, changes: TextChange[], xml: XmlEdits): void {
  let length = 0
  const pieces = paragraph.pieces.map((piece): PlacedPiece => {
    const from = length
    length += piece.text.length
    return { ...piece, from, to: length, newText: piece.text, textAfter: '' }
  })
  for (const wanted of changes.toSorted((a, b) => b.from - a.from || b.to - a.to)) {
    rejectPlaceholders(wanted.text)
    const change = extendOverBlankLine(wanted, pieces)
    const touched = pieces.filter(({ from, to }) => from < change.to && to > change.from)
    if (!paragraph.isContents) rejectCrossedBounds(change, touched, pieces)
    const owner = findReceivingPiece(change, touched, pieces, paragraph.isContents)
    if (!owner) {
      insertRun(paragraph, change, xml)
      continue
    }
    for (const piece of new Set([...touched, owner])) {
      const own = piece === owner ? change.text : ''
      if (piece.kind !== 'text') {
        if (touched.includes(piece)) piece.newText = ''
        piece.textAfter = own + piece.textAfter
        continue
      }
      const start = Math.max(0, Math.min(change.from, piece.to) - piece.from)
      const end = Math.max(start, Math.min(change.to, piece.to) - piece.from)
      piece.newText = piece.newText.slice(0, start) + own + piece.newText.slice(end)
    }
  }
  for (const piece of pieces) {
    if (piece.newText === piece.text && !piece.textAfter) continue
    const before = piece.kind === 'text' ? '' : piece.newText && xml.source.slice(piece.start, piece.end)
    const text = piece.kind === 'text' ? piece.newText : piece.textAfter
    const isBetweenRuns = piece.kind === 'break' && xml.source.startsWith('<a:', piece.start)
    const fresh =
      isBetweenRuns && text ? newRun(text, piece.formatting, 'a') : textElements(text, piece, xml.source)
    xml.replace(piece, before + fresh)
    if (piece.restriction?.placeholder) endPlaceholder(piece, xml)
  }
}

/**
 * If the text is written onto a blank line made of underlined spaces, replaces as many spaces as the text is wide.
 */
function extendOverBlankLine(change: TextChange, pieces: PlacedPiece[]): TextChange {
  const { from, to, text } = change
  const line = pieces.find((piece) => piece.from === to && piece.formatting.includes('<w:u '))
  const blanks = /^[ \u00a0\u3000]{3,}/.exec(line?.text ?? '')?.[0].length ?? 0
  return from === to && blanks > 0 ? { from, to: to + Math.min(blanks, textWidth(text)), text } : change
}

/**
 * Returns the piece that takes the new text: preferably one that the change covers, else the one before it, else the
 * one after it.
 */
function findReceivingPiece(
  { from, to }: TextChange,
  touched: PlacedPiece[],
  pieces: PlacedPiece[],
  isContents?: boolean,
) {
  const isOpen = ({ restriction, kind }: Piece) => (isContents || !restriction?.isFixed) && kind !== 'deleted'
  const beside = [
    ...touched.filter(({ kind }) => kind === 'text'),
    ...pieces.filter((piece) => piece.from < from && piece.to >= from && isOpen(piece)),
    ...pieces.filter((piece) => piece.from <= to && piece.to > to && isOpen(piece)),
  ]
  return beside.find(({ kind }) => kind === 'text') ?? beside[0] ?? touched[0]
}

function rejectPlaceholders(text: string): void {
  const [mark] = /\[(?:图片|图表|图示|嵌入对象)(?:：[^\]]*)?\]|\[\^(?:尾注)?\d+\]/.exec(text) ?? []
  if (mark)
    throw new Error(`没有写入：${mark} 是文件里的图片、图表或脚注，不能用文字新加或移动。${codeExecHint}`)
}

/**
 * Throws if a change begins or ends inside of a tracked change or form control, but isn't wholly inside. Text can be
 * removed from several controls, and the first one takes the new text of adjacent ones.
 */
function rejectCrossedBounds({ text }: TextChange, touched: PlacedPiece[], pieces: PlacedPiece[]): void {
  const [first] = touched
  if (!first) return
  const fixed = touched.find(({ restriction }) => restriction?.isFixed)?.restriction
  if (fixed) throw new Error(`没有写入：要改的文字在${fixed.reason}里。${codeExecHint}`)
  const between = pieces.slice(pieces.indexOf(first), pieces.indexOf(touched.at(-1)!))
  const hasDeleted = between.some(({ kind }) => kind === 'deleted')
  const isControl = ({ restriction }: Piece) => restriction?.reason === '表单控件'
  if (!hasDeleted && touched.every((piece) => isControl(piece) || (!text && !piece.restriction))) return
  const crossed = touched.find(({ restriction }) => restriction !== first.restriction)
  const reason = crossed ? (crossed.restriction ?? first.restriction)?.reason : hasDeleted && '修订标记'
  if (reason)
    throw new Error(`没有写入：要改的文字跨过${reason}的边界。请分开改它里面和外面的文字；${codeExecHint}`)
}

const codeExecHint = '需要时请用 code-exec（可加载 jszip）直接修改文件里的 XML'

/** Adds a run to a paragraph that is empty or has only text that can't be changed, such as a page number. */
function insertRun(
  { start, end, formatting, text: own }: Paragraph,
  { from, text }: TextChange,
  xml: XmlEdits,
): void {
  const source = xml.source.slice(start, end)
  const prefix = source.startsWith('<a:') ? 'a' : 'w'
  const run = newRun(text, formatting, prefix)
  if (source.endsWith('/>')) return xml.replace({ start, end }, `${source.slice(0, -2)}>${run}</${prefix}:p>`)
  if (from > 0 && from < own.length)
    throw new Error(`没有写入：“${text}” 要加在自动更新的文字中间。${codeExecHint}`)
  const last = prefix === 'a' ? source.lastIndexOf('<a:endParaRPr') : -1
  const first = /^<[^>]*>\s*(?:<([wa]:pPr)\b(?:[^>]*\/>|[^]*?<\/\1>))?/.exec(source)![0].length
  xml.insert(start + (own && from === 0 ? first : last >= 0 ? last : source.lastIndexOf('</')), run)
}

/**
 * Returns the XML of a new text run.
 * @param formatting the formatting of an adjacent run or of the paragraph's end
 */
function newRun(text: string, formatting: string, prefix: 'w' | 'a'): string {
  const own = formatting
    .replace(/<w:(?:ins|del|rPrChange)\b(?:[^>]*\/>|[^]*?<\/w:(?:ins|del|rPrChange)>)/g, '')
    .replaceAll('a:endParaRPr', 'a:rPr')
  return `<${prefix}:r>${own}${textElements(text, { formatting: own }, `<${prefix}:`)}</${prefix}:r>`
}

/** Returns the XML of runs for a text in which `**` marks bold words. */
export const newRuns = (text: string, formatting: string, prefix: 'w' | 'a'): string =>
  text
    .split(/\*\*([^*\n]+)\*\*/)
    .map((part, index) => part && newRun(part, index % 2 ? inBold(formatting, prefix) : formatting, prefix))
    .join('')

function inBold(formatting: string, prefix: 'w' | 'a'): string {
  if (prefix === 'a')
    return (formatting || '<a:rPr/>').replace(/ b="[^"]*"/, '').replace(/^<a:\w+/, '$& b="1"')
  const plain = formatting.replace(/<w:b(?: [^>]*)?\/>/, '').replace(/^<w:rPr\/>$/, '') || '<w:rPr></w:rPr>'
  return plain.replace(/^<w:rPr>(?:<w:(?:rStyle|rFonts)\b[^>]*\/>)*/, '$&<w:b/>')
}

/** Returns the XML of the text inside a run. On slides, a line break has to stand between two runs. */
function textElements(
  text: string,
  { formatting, start = 0 }: Pick<Piece, 'formatting'> & { start?: number },
  source: string,
): string {
  if (!text) return ''
  if (source.startsWith('<a:', start)) {
    const between = `</a:t></a:r><a:br>${formatting}</a:br><a:r>${formatting}<a:t>`
    return `<a:t>${text.split('\n').map(escapeXml).join(between)}</a:t>`
  }
  return text
    .split(/([\n\t])/)
    .filter(Boolean)
    .map((part) =>
      part === '\n'
        ? '<w:br/>'
        : part === '\t'
          ? '<w:tab/>'
          : `<w:t xml:space="preserve">${escapeXml(part)}</w:t>`,
    )
    .join('')
}

/** Marks a form control as filled in, so that its text is no longer formatted as a placeholder. */
function endPlaceholder({ restriction, formatting, start }: Piece, xml: XmlEdits): void {
  xml.replace(restriction!.placeholder!, '')
  const place = formatting ? xml.source.lastIndexOf(formatting, start) : -1
  if (place >= 0)
    xml.replace(
      { start: place, end: place + formatting.length },
      formatting.replace(/<w:rStyle [^>]*\/>/, ''),
    )
}
