import { monaco } from './monaco'
import { changesBetween } from './changesBetween'

type Model = monaco.editor.ITextModel

/** Returns a text with the model's line endings. */
export const inLinesOf = (model: Model, text: string): string => text.replace(/\r\n|\r|\n/g, model.getEOL())

/**
 * Replaces a model's text by minimal edits, so that cursors
 * and breakpoints stay in place and the change can be undone.
 */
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
