/*
 * Checks that the different reply formats of language servers end up in one shape for completions,
 * hovers, definitions and symbols.
 */
import { expect, it } from 'vitest'
import { readCompletions, readDefinition, readHover, readSymbols } from './readReplies'

const range = { start: { line: 1, character: 2 }, end: { line: 1, character: 3 } }

// The edit's text wins over the label, and its range is passed on. Without an edit or insertText,
// the label is inserted, with format 1 as the default.
it('uses the text of the edit when a completion has one', () => {
  const [edited, plain] = readCompletions([
    {
      label: 'one',
      textEdit: { range, newText: '.one' },
      documentation: { kind: 'markdown', value: '**1**' },
    },
    { label: 'two' },
  ]).items
  expect(edited).toMatchObject({ insertText: '.one', range, documentation: '**1**' })
  expect(plain).toMatchObject({ insertText: 'two', insertTextFormat: 1 })
})

// A null reply gives no hover at all, hence undefined. In the list, the entry with an empty value
// is dropped instead of becoming an empty code block.
it.each([
  [null, undefined],
  [{ kind: 'plaintext', value: 'a' }, [['plaintext', 'a']]],
  [
    ['*a*', { language: 'ts', value: 'let a' }, { language: 'ts', value: '' }],
    [
      ['markdown', '*a*'],
      ['markdown', '```ts\nlet a\n```'],
    ],
  ],
])('reads the hover %j', (contents, expected) => {
  const hover = readHover(contents && { contents })
  expect(hover?.contents.map(({ kind, value }) => [kind, value])).toEqual(expected)
})

// The flat symbol has its range only inside `location`, and is nested here to show that children
// are converted too.
it('reads locations and symbols in each of their formats', () => {
  const link = { targetUri: 'file:///a', targetRange: range, targetSelectionRange: range }
  expect(readDefinition([link, { uri: 'file:///b', range }])).toEqual([
    { uri: 'file:///a', range },
    { uri: 'file:///b', range },
  ])
  const flat = { name: 'f', kind: 12, location: { uri: 'file:///a', range } }
  expect(readSymbols([{ name: 'A', kind: 5, range, children: [flat] }])).toMatchObject([
    { name: 'A', range, children: [{ name: 'f', range }] },
  ])
})
