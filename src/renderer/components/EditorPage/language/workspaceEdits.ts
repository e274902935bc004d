import type { TextEdit, WorkspaceEdit } from 'vscode-languageserver-protocol'
import { pathFromFileUri } from '../../../../shared/language/fileUri'
import { toEditorRange } from '../../LanguageClient/positions'

export const toEditorEdits = (edits: readonly TextEdit[] | null | undefined) =>
  (edits ?? []).map(({ range, newText }) => ({ range: toEditorRange(range), text: newText }))

/**
 * Returns the edits of each file, by path. Edits that the
 * server sends in both of its formats are included once.
 */
export function groupWorkspaceEdits({
  changes = {},
  documentChanges = [],
}: WorkspaceEdit): Map<string, TextEdit[]> {
  const byPath = new Map<string, TextEdit[]>()
  const add = (uri: string, edits: TextEdit[]) => {
    const path = pathFromFileUri(uri)
    byPath.set(path, [...(byPath.get(path) ?? []), ...edits])
  }
  for (const [uri, edits] of Object.entries(changes)) add(uri, edits)
  const known = new Set([...byPath].flatMap(([path, edits]) => edits.map((edit) => keyOf(path, edit))))
  for (const change of documentChanges) {
    if (!('textDocument' in change)) continue // a file is created, renamed or deleted
    const { uri } = change.textDocument
    const edits = change.edits.filter((edit): edit is TextEdit => 'newText' in edit)
    add(
      uri,
      edits.filter((edit) => !known.has(keyOf(pathFromFileUri(uri), edit))),
    )
  }
  return byPath
}

const keyOf = (path: string, { range: { start, end }, newText }: TextEdit) =>
  JSON.stringify([path, start.line, start.character, end.line, end.character, newText])

/**
 * Applies edits whose positions all refer to the original text. Edits at the same position keep their order.
 */
export function applyTextEdits(text: string, edits: readonly TextEdit[]): string {
  const lineStarts = [0, ...Array.from(text.matchAll(/\n/g), ({ index }) => index + 1)]
  const offsetOf = ({ line, character }: TextEdit['range']['start']) =>
    Math.min((lineStarts[line] ?? text.length) + character, (lineStarts[line + 1] ?? text.length + 1) - 1)
  const inOrder = edits
    .filter(({ range }) => range.start.line < lineStarts.length)
    .map(({ range, newText }) => ({ from: offsetOf(range.start), to: offsetOf(range.end), newText }))
    .toSorted((one, other) => one.from - other.from)
  let done = 0
  const parts = inOrder.map(({ from, to, newText }) => {
    const part = text.slice(done, from) + newText
    done = Math.max(done, to)
    return part
  })
  return parts.join('') + text.slice(done)
}
