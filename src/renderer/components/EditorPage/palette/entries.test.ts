/*
 * Checks which commands a query finds, in which order, and how the matches are marked.
 */
import { expect, test, vi } from 'vitest'
import { commandEntries } from './entries'

// These modules would import the whole code editor.
vi.mock('../tabs/openFile', () => ({}))
vi.mock('../editor/editorActions', () => ({}))
// Makes "CmdOrCtrl+S" appear as "Ctrl+S" in the last test.
vi.stubGlobal('hostApi', { platform: 'linux' })

const commands = [
  ['保存', '文件'],
  ['Reopen file', '文件'],
  ['Open', '文件'],
  ['Open folder', '视图'],
  ['Push', 'open source'],
].map(([label = '', category = '']) => ({ id: label, label, category, keys: 'CmdOrCtrl+S', run: () => {} }))

// For "open", labels that start with it come first, then "Reopen file", then "Push", which matches
// only by its category.
test.each([
  ['', ['保存', 'Reopen file', 'Open', 'Open folder', 'Push']],
  ['open', ['Open', 'Open folder', 'Reopen file', 'Push']],
  ['文件', ['保存', 'Reopen file', 'Open']],
  ['none', []],
])('the query %j finds %j', (query, labels) => {
  expect(commandEntries(commands, query).map(({ label }) => label)).toEqual(labels)
})

// The ranges exclude their end: "Op" is 0 to 2 and "fol" is 5 to 8.
test('marks the matched letters and shows the shortcut for this system', () => {
  expect(commandEntries(commands, 'opfol')[0]).toMatchObject({
    label: 'Open folder',
    marks: [
      [0, 2],
      [5, 8],
    ],
    shortcut: 'Ctrl+S',
  })
})
