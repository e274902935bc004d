import { monaco } from '../../../CodeEditor/monaco'
import { changesBetween } from './changesBetween'

/** Changes only where the texts differ: cursors and breakpoints elsewhere stay where they are, and undoing works. */
export function replaceText(model: monaco.editor.ITextModel, text: string): void {
  const { LF, CRLF } = monaco.editor.EndOfLineSequence
  const eol = text.includes('\r\n') ? CRLF : LF
  if (text.includes('\n') && model.getEndOfLineSequence() !== eol) model.pushEOL(eol)
  const before = model.getValue()
  const after = text.includes('\r') ? text.replace(/\r\n|\r|\n/g, model.getEOL()) : text
  if (before === after) return
  const edits = changesBetween(before, after).map(({ start, end, text }) => ({
    range: monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end)),
    text,
  }))
  model.pushStackElement()
  model.pushEditOperations(null, edits, () => null)
  model.pushStackElement()
}
