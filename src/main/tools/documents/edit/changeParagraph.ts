import { emptyBox, tickedBox } from '../../../base/documents/boxes'
import type { Paragraph, Piece } from '../../../base/documents/readBlocks'
import { compareLines } from '../../../../shared/text/diff/compareLines'
import { textWidth } from '../text/textWidth'
import type { Revisions } from './Revisions'
import { tickBox } from './tickBox'
import { escapeXml, type XmlEdits } from './XmlEdits'

/** Replaces the characters of a paragraph between `from` and `to`. */
export interface TextChange {
  from: number
  to: number
  text: string
}

/** Matches a word, a single other character, or a bracketed placeholder for a picture or note. */
const word = /\[[^[\]\n]*\]|(?:(?!\p{Script=Han})[\p{L}\p{N}])+(?:[.,]\d+)*|[^]/gu

/** Some write a ticked box as ☒. */
const box = new RegExp(`([${emptyBox}${tickedBox}☒])`)

/** Returns only the words that differ, so that all others keep their formatting. */
export function changedWords(before: string, after: string, offset = 0): TextChange[] {
  // Each box to tick is compared with the one at the same position among all boxes.
  const [parts, freshParts] = [before.split(box), after.split(box)]
  if (parts.length === freshParts.length) {
    let place = offset
    return parts.flatMap((part, index) => {
      const changes = compareWords(part, freshParts[index]!, place)
      place += part.length
      return changes
    })
  }
  return compareWords(before, after, offset)
}

function compareWords(before: string, after: string, offset: number): TextChange[] {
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
  /** Changes of the piece's own text, from its start to its end. */
  changes: TextChange[]
}

/** Changes only the text of a paragraph. Throws if a change would affect something other than plain text. */
export function changeParagraph(
  paragraph: Paragraph,
  changes: TextChange[],
  xml: XmlEdits,
  revisions: Revisions,
): void {
  let length = 0
  const pieces = paragraph.pieces.map((piece): PlacedPiece => {
    const from = length
    length += piece.text.length
    return { ...piece, from, to: length, changes: [] }
  })
  const separate = changes.flatMap((change) => splitAtInsertions(change, pieces))
  for (const wanted of separate.toSorted((a, b) => b.from - a.from || b.to - a.to)) {
    rejectPlaceholders(wanted.text)
    const ticked = findTickedBox(wanted, pieces)
    if (ticked) {
      const source = xml.source.slice(ticked.start, ticked.end)
      const fresh = tickBox(ticked, wanted.text, xml)
      const isMarked = revisions.includes(ticked) && ticked.boxState?.start !== ticked.start
      xml.replace(ticked, isMarked ? revisions.replaceInRun(ticked, source, fresh) : fresh)
      continue
    }
    const change = extendOverBlankLine(wanted, pieces)
    const touched = pieces.filter(({ from, to }) => from < change.to && to > change.from)
    if (!paragraph.isContents) rejectCrossedBounds(change, touched)
    const owner = findReceivingPiece(change, touched, pieces, paragraph.isContents)
    if (!owner) {
      insertRun(paragraph, change, xml, revisions)
      continue
    }
    for (const piece of new Set([...touched, owner])) {
      const { length: end } = piece.text
      const isWhole = piece.kind !== 'text' && touched.includes(piece)
      const from = piece.kind === 'text' ? Math.max(0, Math.min(change.from, piece.to) - piece.from) : end
      const to = piece.kind === 'text' ? Math.max(from, Math.min(change.to, piece.to) - piece.from) : end
      piece.changes.unshift({ from: isWhole ? 0 : from, to, text: piece === owner ? change.text : '' })
    }
  }
  for (const piece of pieces) {
    if (piece.changes.every(({ from, to, text }) => from === to && !text)) continue
    const isMarked = !paragraph.isContents && !piece.restriction?.placeholder && revisions.includes(piece)
    const isInWord = xml.source.startsWith('<w:', piece.start)
    xml.replace(piece, isMarked && isInWord ? markedXml(piece, xml, revisions) : changedXml(piece, xml))
    if (piece.restriction?.placeholder) endPlaceholder(piece, xml)
  }
}

/**
 * Splits a change where a tracked insertion begins or ends, so that only the words inside are marked. This needs as many
 * new words as old ones.
 */
function splitAtInsertions(change: TextChange, pieces: PlacedPiece[]): TextChange[] {
  const { from, to, text } = change
  const touched = pieces.filter((piece) => piece.from < to && piece.to > from)
  const bounds = touched.flatMap((piece, index) =>
    index > 0 && piece.insertion !== touched[index - 1]!.insertion ? [piece.from] : [],
  )
  const whole = pieces.map((piece) => piece.text).join('')
  const old = bounds.length > 0 ? (whole.slice(from, to).match(word) ?? []) : []
  const fresh = text.match(word) ?? []
  if (old.length !== fresh.length) return [change]
  const parts: TextChange[] = []
  let place = from
  for (const [index, part] of old.entries()) {
    const last = parts.at(-1)
    if (!last || bounds.includes(place))
      parts.push({ from: place, to: place + part.length, text: fresh[index]! })
    else Object.assign(last, { to: place + part.length, text: last.text + fresh[index]! })
    place += part.length
  }
  return parts.length > 0 ? parts : [change]
}

/** Returns the XML of a piece after its changes. */
function changedXml(piece: PlacedPiece, { source }: XmlEdits): string {
  const { kind, changes, formatting, start, end } = piece
  if (kind === 'text') {
    let text = ''
    let done = 0
    for (const change of changes) {
      text += piece.text.slice(done, change.from) + change.text
      done = change.to
    }
    return textElements(text + piece.text.slice(done), piece, source)
  }
  const kept = changes.some(({ from, to }) => from < to) ? '' : source.slice(start, end)
  const text = changes.map((change) => change.text).join('')
  const isBetweenRuns = kind === 'break' && source.startsWith('<a:', start)
  return kept + (isBetweenRuns && text ? newRun(text, formatting, 'a') : textElements(text, piece, source))
}

/** Returns the XML of a piece with its changes marked as the user's. */
function markedXml(piece: PlacedPiece, { source }: XmlEdits, revisions: Revisions): string {
  const partOf = (from: number, to?: number) => {
    const text = piece.text.slice(from, to)
    return piece.kind === 'text'
      ? textElements(text, piece, source)
      : text && source.slice(piece.start, piece.end)
  }
  let xml = ''
  let done = 0
  for (const { from, to, text } of piece.changes) {
    xml += partOf(done, from)
    xml += revisions.replaceInRun(piece, partOf(from, to), textElements(text, piece, source))
    done = to
  }
  return xml + partOf(done)
}

/** Returns the box that a change ticks or empties. Throws if the change would put another mark into or beside it. */
function findTickedBox({ from, to, text }: TextChange, pieces: PlacedPiece[]): PlacedPiece | undefined {
  const boxes = pieces.filter((piece) => piece.kind === 'box' && piece.from <= to && piece.to >= from)
  const isMark = /^\s*[^\p{L}\p{N}\s]\s*$/u.test(text)
  if (boxes.length === 0 || !(isMark || box.test(text))) return undefined
  const replaced = boxes.filter((piece) => piece.from < to && piece.to > from)
  if (replaced.length === 0 && !(isMark && box.test(text))) return undefined
  if (replaced.length === 1 && text.length === 1 && to - from === 1 && box.test(text)) return replaced[0]
  throw new Error(`没有写入：要勾选时，只把 ${emptyBox} 换成 ${tickedBox}，方框的个数和位置不变`)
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
  const isOpen = ({ restriction }: Piece) => isContents || !restriction?.isFixed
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
 * Throws if a change begins or ends inside of a form control, but isn't wholly inside. Text can be
 * removed from several controls, and the first one takes the new text of adjacent ones.
 */
function rejectCrossedBounds({ text }: TextChange, touched: PlacedPiece[]): void {
  const [first] = touched
  if (!first) return
  const fixed = touched.find(({ restriction }) => restriction?.isFixed)?.restriction
  if (fixed) throw new Error(`没有写入：要改的文字在${fixed.reason}里。${codeExecHint}`)
  const isControl = ({ restriction }: Piece) => restriction?.reason === '表单控件'
  if (touched.every((piece) => isControl(piece) || (!text && !piece.restriction))) return
  const crossed = touched.find(({ restriction }) => restriction !== first.restriction)
  const reason = (crossed?.restriction ?? first.restriction)?.reason
  if (crossed && reason)
    throw new Error(`没有写入：要改的文字跨过${reason}的边界。请分开改它里面和外面的文字；${codeExecHint}`)
}

const codeExecHint = '需要时请用 code-exec（可加载 jszip）直接修改文件里的 XML'

/** Adds a run to a paragraph that is empty or has only text that can't be changed, such as a page number. */
function insertRun(
  { start, end, formatting, text: own }: Paragraph,
  { from, text }: TextChange,
  xml: XmlEdits,
  revisions: Revisions,
): void {
  const source = xml.source.slice(start, end)
  const prefix = source.startsWith('<a:') ? 'a' : 'w'
  const plain = newRun(text, formatting, prefix)
  const run = prefix === 'w' && revisions.includes({}) ? revisions.mark('ins', plain) : plain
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
