/*
 * Pins down how text edits are applied to a string and how a workspace edit is grouped by file.
 * The table feeds text and edits to `applyTextEdits`; the last test checks the grouping alone.
 */
import { expect, it } from 'vitest'
import { applyTextEdits, groupWorkspaceEdits } from './workspaceEdits'

/**
 * `from` counts on `line` and `to` on `lastLine`, so `edit(0, 1, 1, '!', 1)` replaces from the end
 * of "a" through "b" on the next line, the line break included.
 */
const edit = (line: number, from: number, to: number, newText: string, lastLine = line) => ({
  range: { start: { line, character: from }, end: { line: lastLine, character: to } },
  newText,
})

it.each([
  [
    'two on a line land where they were meant',
    'let a = a\n',
    [edit(0, 4, 5, 'bcd'), edit(0, 8, 9, 'bcd')],
    'let bcd = bcd\n',
  ],
  ['in whatever order they come', 'a b', [edit(0, 2, 3, 'B'), edit(0, 0, 1, 'A')], 'A B'],
  ['inserts at one place keep their order', 'x', [edit(0, 0, 0, '1'), edit(0, 0, 0, '2')], '12x'],
  ['lines keep their ends', 'a\r\nb\r\nc', [edit(0, 1, 1, '!', 1), edit(2, 0, 1, 'd')], 'a!\r\nd'],
  ['the whole text, by an end beyond it', 'a\nb\n', [edit(0, 0, 0, 'new', 9)], 'new'],
  ['none that begins beyond the text', 'a', [edit(5, 0, 0, 'b')], 'a'],
])('%s', (_, text, edits, expected) => expect(applyTextEdits(text, edits)).toBe(expected))

it('what a server says in both forms counts once', () => {
  const [one, other] = [edit(0, 0, 1, 'a'), edit(1, 0, 1, 'b')]
  const edits = groupWorkspaceEdits({
    changes: { 'file:///p/%E6%88%91.ts': [one] },
    documentChanges: [
      { kind: 'create', uri: 'file:///p/new.ts' },
      { textDocument: { uri: 'file:///p/我.ts', version: 1 }, edits: [one, other] },
    ],
  })
  // The encoded and the plain URI name the same path, and the created file, having no edits, gets
  // no entry.
  expect([...edits]).toEqual([['/p/我.ts', [one, other]]])
})
