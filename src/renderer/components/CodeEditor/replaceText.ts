import { monaco } from './monaco'
import { changesBetween } from './changesBetween'

type Model = monaco.editor.ITextModel

/** A text with its lines ended as the model ends them. */
export const inLinesOf = (model: Model, text: string): string => text.replace(/\r\n|\r|\n/g, model.getEOL())

/** Changes only where the texts differ: cursors and breakpoints elsewhere stay where they are, and undoing works. */
export function replaceText(model: Model, text: string): void {
  const { LF, CRLF } = monaco.editor.EndOfLineSequence
  const eol = text.includes('\r\n') ? CRLF : LF
  if (text.includes('\n') && model.getEndOfLineSequence() !== eol) model.pushEOL(eol)
  const before = model.getValue()
  const after = inLinesOf(model, text)
  if (before === after) return
  const edits = changesBetween(before, after).map(({ start, end, text }) => ({
    range: monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end)),
    text,
  }))
  model.pushStackElement()
  model.pushEditOperations(null, edits, () => null)
  model.pushStackElement()
}
