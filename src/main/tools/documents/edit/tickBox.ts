/*
 * Turns a box in a Word document's XML ticked or empty. `boxState` chooses the path: the state may
 * lie in the piece itself, be absent because the box is only a symbol, or be stored elsewhere in
 * the source. In that last case the state is queued as an edit in `xml`, and only the visible
 * character is returned.
 */
import { boxOfSymbol, emptyBox, symbolFontIn, symbolOfBox } from '../../../base/documents/boxes'
import type { Piece } from '../../../base/documents/readBlocks'
import type { XmlEdits } from './XmlEdits'

/** Stores the new state of a box, and returns the XML of the character that shows it. */
export function tickBox(piece: Piece, text: string, xml: XmlEdits): string {
  const isTicked = text !== emptyBox
  const { boxState, formatting } = piece
  const source = xml.source.slice(piece.start, piece.end)
  if (boxState?.start === piece.start) {
    // The old state goes first, so that exactly one remains; `$&` puts the closing tag back after
    // the new one.
    const empty = source.replace(/<w:checked\b[^>]*(?:\/>|>\s*<\/w:checked>)/, '')
    return empty.replace('</w:checkBox>', `<w:checked w:val="${isTicked ? 1 : 0}"/>$&`)
  }
  if (!boxState) {
    const font = /w:font="([^"]*)"/.exec(source)?.[1] ?? symbolFontIn(formatting)
    return symbolXml(font, symbolOfBox(font, isTicked))
  }
  const state = xml.source.slice(boxState.start, boxState.end)
  const others = state.replace(/<w14:checked\b[^>]*(?:\/>|>\s*<\/w14:checked>)/, '')
  xml.replace(boxState, others.replace(/^<[^>]*>/, `$&<w14:checked w14:val="${isTicked ? 1 : 0}"/>`))
  const [shown = ''] = new RegExp(`<w14:${isTicked ? 'c' : 'unc'}heckedState\\b[^>]*>`).exec(state) ?? []
  // A box that declares no symbol for its new state gets U+2612 or U+2610.
  const code = parseInt(/w14:val="([^"]*)"/.exec(shown)?.[1] ?? (isTicked ? '2612' : '2610'), 16)
  const font = /w14:font="([^"]*)"/.exec(shown)?.[1] ?? ''
  // Symbol fonts are addressed in the private use area, so 0xFE is written as F0FE.
  return boxOfSymbol(font, code) ? symbolXml(font, code | 0xf000) : `<w:t>${String.fromCharCode(code)}</w:t>`
}

const symbolXml = (font: string, code: number) =>
  `<w:sym w:font="${font}" w:char="${code.toString(16).toUpperCase()}"/>`
