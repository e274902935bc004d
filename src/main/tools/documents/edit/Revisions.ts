import type { Piece } from '../../../base/documents/readBlocks'
import { readXml, type Span } from '../../../base/documents/readXml'
import { escapeXml, XmlEdits } from './XmlEdits'

type Kind = 'ins' | 'del'

const isInsertion = (name: string): boolean => name === 'w:ins' || name === 'w:moveTo'

/** Marks the changes in a Word file as the user's, where the file tracks changes. */
export class Revisions {
  private readonly escapedAuthor: string
  private readonly attributes: string

  /**
   * @param author the name of the user
   * @param isTracking whether the file tracks all changes. Otherwise only those of other people's insertions are marked.
   * @param lastId the largest id of a mark in the file
   */
  constructor(
    private readonly author: string,
    private readonly isTracking: boolean,
    private lastId: number,
  ) {
    const date = new Date().toISOString().replace(/\.\d+/, '')
    this.escapedAuthor = escapeXml(author).replaceAll('"', '&quot;')
    this.attributes = ` w:author="${this.escapedAuthor}" w:date="${date}"`
  }

  /** Returns the marks for a Word file with the given parts and settings. */
  static of(parts: Iterable<string>, settings: string, author: string): Revisions {
    const isTracking = /<w:trackRevisions(?![^>]*w:val="(?:0|false|off)")/.test(settings)
    let lastId = 0
    for (const xml of parts)
      for (const [, id] of xml.matchAll(/ w:id="(\d{1,9})"/g)) lastId = Math.max(lastId, Number(id))
    return new Revisions(author, isTracking, lastId)
  }

  /** Whether a change to a piece of text has to be marked. */
  includes({ insertion }: Pick<Piece, 'insertion'>): boolean {
    return insertion ? insertion.author !== this.author : this.isTracking
  }

  /** Marks runs as inserted or deleted. */
  mark(kind: Kind, runs: string): string {
    return `${this.tag(kind)}${runs}</w:${kind}>`
  }

  /**
   * Returns the XML that replaces content of a run and marks both as deleted and inserted. It ends the run and opens it
   * again. Text that is added to another person's insertion stands between its two halves.
   */
  replaceInRun({ formatting, insertion }: Piece, removed: string, added: string): string {
    const resumed = `<w:r>${formatting}`
    const deleted = removed.replace(/<(\/?)w:t(?=[ >])/g, '<$1w:delText')
    const deletion = deleted && this.mark('del', `${resumed}${deleted}</w:r>`)
    const fresh = added && this.mark('ins', `<w:r>${withoutRevisions(formatting)}${added}</w:r>`)
    const [, around] = /^<([\w:]+)/.exec(insertion?.tag ?? '') ?? []
    const isSplit = fresh && around
    const again = isSplit ? insertion!.tag!.replace(/w:id="[^"]*"/, `w:id="${++this.lastId}"`) : ''
    return `</w:r>${deletion}${isSplit ? `</${around}>` : ''}${fresh}${again}${resumed}`
  }

  /** Marks new paragraphs, rows and tables as inserted if the file tracks changes. */
  markNew(xml: string): string {
    return this.isTracking && xml.startsWith('<w:') ? this.markAll('ins', xml) : xml
  }

  /** Returns paragraphs or rows as deleted, or an empty text if they can be removed without a mark. */
  markRemoved(xml: string): string {
    if (this.isOwn(xml)) return ''
    const isOthers = [...readXml(xml)].some(
      (piece) =>
        piece.kind === 'open' && isInsertion(piece.name) && piece.attribute('w:author') !== this.author,
    )
    return isOthers || (this.isTracking && xml.startsWith('<w:')) ? this.markAll('del', xml) : ''
  }

  /** Whether the user has inserted a whole paragraph or row, which then disappears when it is removed again. */
  private isOwn(xml: string): boolean {
    const properties =
      /^<w:(?:p|tr)\b[^>]*>\s*(?:<w:tblPrEx>[^]*?<\/w:tblPrEx>\s*)?<w:(pPr|trPr)\b(?:(?!<\/w:\1>|<w:\1Change)[^])*/.exec(
        xml,
      )
    const [mark] = /<w:ins [^>]*>/.exec(properties?.[0] ?? '') ?? []
    if (!mark?.includes(` w:author="${this.escapedAuthor}"`)) return false
    const insertions: (string | undefined)[] = []
    for (const piece of readXml(xml)) {
      if (piece.kind === 'text') continue
      const isOpen = piece.kind === 'open'
      if (isInsertion(piece.name)) {
        if (isOpen) insertions.push(piece.attribute('w:author'))
        else insertions.pop()
      } else if (isOpen && piece.name === 'w:r' && insertions.at(-1) !== this.author) return false
    }
    return true
  }

  private tag(kind: Kind, end = ''): string {
    return `<w:${kind} w:id="${++this.lastId}"${this.attributes}${end}>`
  }

  private markAll(kind: Kind, xml: string): string {
    const edits = new XmlEdits(xml)
    /** How many runs are open, because a text box is inside of a run. */
    let runs = 0
    let deletions = 0
    /** The authors of the insertions around the current run. */
    const insertions: (string | undefined)[] = []
    let runStart = 0
    for (const piece of readXml(xml)) {
      if (piece.kind === 'text') continue
      const { name, start, end } = piece
      const isOpen = piece.kind === 'open'
      if (name === 'w:del' || name === 'w:moveFrom') deletions += isOpen ? 1 : -1
      if (deletions > 0) continue
      if (isInsertion(name)) {
        if (isOpen) insertions.push(piece.attribute('w:author'))
        else insertions.pop()
      }
      if (kind === 'del' && insertions.at(-1) === this.author) {
        // What the user has inserted disappears without a mark.
        if (name !== 'w:r') continue
        if (isOpen && runs === 0) runStart = start
        runs += isOpen ? 1 : -1
        if (!isOpen && runs === 0) edits.replace({ start: runStart, end }, '')
        continue
      }
      if (name === 'w:r') {
        if (isOpen && runs === 0) edits.insert(start, this.tag(kind))
        runs += isOpen ? 1 : -1
        if (!isOpen && runs === 0) edits.insert(end, `</w:${kind}>`)
      } else if (kind === 'del' && runs === 1 && /^w:(?:t|instrText)$/.test(name)) {
        const deleted = name === 'w:t' ? 'w:delText' : 'w:delInstrText'
        edits.replace({ start, end }, xml.slice(start, end).replace(name, deleted))
      } else if (isOpen && runs === 0 && name === 'w:p') this.markEnd(kind, edits, { start, end })
      else if (isOpen && runs === 0 && name === 'w:tr') this.markRow(kind, edits, end)
    }
    return edits.apply()
  }

  /** Marks the end of a paragraph, which separates it from the next one. `start` and `end` are those of its first tag. */
  private markEnd(kind: Kind, edits: XmlEdits, { start, end }: Span): void {
    const mark = this.tag(kind, '/')
    const { source } = edits
    if (source.startsWith('/>', end - 2)) {
      const open = source.slice(start, end - 2)
      return edits.replace({ start, end }, `${open}><w:pPr><w:rPr>${mark}</w:rPr></w:pPr></w:p>`)
    }
    // The former properties at the end contain properties, too.
    const properties = /^\s*<w:pPr(?: [^>]*[^/])?>(?:(?!<\/w:pPr>|<w:pPrChange|<w:sectPr)[^])*/.exec(
      source.slice(end, end + 20_000),
    )?.[0]
    if (!properties) {
      const empty = /^\s*<w:pPr[^>]*\/>/.exec(source.slice(end, end + 1000))?.[0] ?? ''
      const span = { start: end, end: end + empty.length }
      return edits.replace(span, `<w:pPr><w:rPr>${mark}</w:rPr></w:pPr>`)
    }
    if (/<w:del /.test(properties)) return // already marked
    // The mark of an insertion has to come before that of a deletion.
    const look = /<w:rPr(?:(\/)>|>(?:\s*<w:ins [^>]*(?:\/>|><\/w:ins>))?)/.exec(properties)
    if (!look) return edits.insert(end + properties.length, `<w:rPr>${mark}</w:rPr>`)
    const place = end + look.index
    const span = { start: place, end: place + look[0].length }
    edits.replace(span, look[1] ? `<w:rPr>${mark}</w:rPr>` : `${look[0]}${mark}`)
  }

  private markRow(kind: Kind, edits: XmlEdits, end: number): void {
    const mark = this.tag(kind, '/')
    const rest = edits.source.slice(end, end + 20_000)
    const before = /^\s*<w:tblPrEx>[^]*?<\/w:tblPrEx>/.exec(rest)?.[0].length ?? 0
    const properties = /^\s*<w:trPr(?: [^>]*)?(?:(\/)>|>(?:(?!<\/w:trPr>|<w:trPrChange)[^])*)/.exec(
      rest.slice(before),
    )
    const place = end + before
    if (!properties) edits.insert(place, `<w:trPr>${mark}</w:trPr>`)
    else if (properties[1])
      edits.replace({ start: place, end: place + properties[0].length }, `<w:trPr>${mark}</w:trPr>`)
    else edits.insert(place + properties[0].length, mark)
  }
}

/** Removes the marks of tracked changes from a copy, as if they were accepted. */
export const withoutRevisions = (xml: string): string =>
  xml
    .replace(/<w:(del|moveFrom)(?: [^>]*)?(?<!\/)>[^]*?<\/w:\1>/g, '')
    .replace(/<w:(\w+Change)(?: [^>]*)?(?:\/>|>[^]*?<\/w:\1>)/g, '')
    .replace(/<\/?w:(?:ins|del|moveFrom|moveTo)(?: [^>]*)?>/g, '')
