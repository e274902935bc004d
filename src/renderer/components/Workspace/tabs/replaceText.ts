import { monaco } from '../../CodeEditor/monaco'
import { sameEnds } from './sameEnds'

/** Changes only the stretch in which the texts differ: cursors elsewhere stay where they are, and undoing works. */
export function replaceText(model: monaco.editor.ITextModel, text: string): void {
  const { LF, CRLF } = monaco.editor.EndOfLineSequence
  const eol = text.includes('\r\n') ? CRLF : LF
  if (text.includes('\n') && model.getEndOfLineSequence() !== eol) model.pushEOL(eol)
  const before = model.getValue()
  const after = text.includes('\r') ? text.replace(/\r\n|\r|\n/g, model.getEOL()) : text
  if (before === after) return
  const { start, end } = sameEnds(before, after)
  const from = model.getPositionAt(start)
  const to = model.getPositionAt(before.length - end)
  const edit = { range: monaco.Range.fromPositions(from, to), text: after.slice(start, after.length - end) }
  model.pushStackElement()
  model.pushEditOperations(null, [edit], () => null)
  model.pushStackElement()
}
