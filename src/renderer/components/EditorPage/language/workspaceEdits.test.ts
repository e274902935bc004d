/*
 * Checks how text edits from a server are applied to a string and how workspace edits are grouped
 * by file.
 */
import { expect, it } from 'vitest'
import { applyTextEdits, groupWorkspaceEdits } from './workspaceEdits'

/**
 * Builds an edit on one zero-based line; `lastLine` lets it end on a later one.
 */
const edit = (line: number, from: number, to: number, newText: string, lastLine = line) => ({
  range: { start: { line, character: from }, end: { line: lastLine, character: to } },
  newText,
})

// In the line endings case, lines start at 0, 3 and 6. The first edit replaces offsets 1 to 4 and
// the second 6 to 7, so the second "\r\n" stays.
it.each([
  ['two edits on one line', 'let a = a\n', [edit(0, 4, 5, 'bcd'), edit(0, 8, 9, 'bcd')], 'let bcd = bcd\n'],
  ['edits in any order', 'a b', [edit(0, 2, 3, 'B'), edit(0, 0, 1, 'A')], 'A B'],
  ['insertions at the same position keep their order', 'x', [edit(0, 0, 0, '1'), edit(0, 0, 0, '2')], '12x'],
  ['line endings are kept', 'a\r\nb\r\nc', [edit(0, 1, 1, '!', 1), edit(2, 0, 1, 'd')], 'a!\r\nd'],
  ['an end after the last line replaces the whole text', 'a\nb\n', [edit(0, 0, 0, 'new', 9)], 'new'],
  ['an edit that starts after the text is ignored', 'a', [edit(5, 0, 0, 'b')], 'a'],
])('%s', (_, text, edits, expected) => expect(applyTextEdits(text, edits)).toBe(expected))

// The two URIs differ in their encoding but give the same path, so `one` is recognised as a
// duplicate. The created file has no text edits and gets no entry.
it('includes an edit once if the server sends it in both formats', () => {
  const [one, other] = [edit(0, 0, 1, 'a'), edit(1, 0, 1, 'b')]
  const edits = groupWorkspaceEdits({
    changes: { 'file:///p/%E6%88%91.ts': [one] },
    documentChanges: [
      { kind: 'create', uri: 'file:///p/new.ts' },
      { textDocument: { uri: 'file:///p/我.ts', version: 1 }, edits: [one, other] },
    ],
  })
  expect([...edits]).toEqual([['/p/我.ts', [one, other]]])
})
