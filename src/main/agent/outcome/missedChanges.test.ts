/*
 * Checks which failed tool calls missedChanges still reports, against real files in a temporary
 * folder. Each case passes a list of call records, oldest first, because a later record can make
 * an earlier failure irrelevant. The records are built by hand and no tool runs, so a file that a
 * record claims to have changed needn't exist. Disk content and modification times matter as well,
 * which is why both files are reset before each test.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test } from 'vitest'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { missedChanges } from './missedChanges'

const folder = mkdtempSync(join(tmpdir(), 'missed-'))
afterAll(() => rmSync(folder, { recursive: true }))
const at = (name: string) => join(folder, name)
beforeEach(() => {
  for (const [name, text] of [
    ['readme.md', 'port 8080'],
    ['app.js', 'let port = 3000'],
  ] as const) {
    writeFileSync(at(name), text)
    // utimesSync takes seconds, so the files date from 1,000 ms, before the failed calls at 10,000
    // ms. With the current time they would look rewritten after the failure, and nothing would be
    // reported.
    utimesSync(at(name), 1, 1)
  }
})

/**
 * The empty `missed` object is enough to mark a failed change. `more` is spread last, so a case
 * can replace it, even with undefined.
 */
const failed = (
  args: Record<string, unknown>,
  more: Partial<ToolExecutionRecord> = {},
): ToolExecutionRecord => ({
  name: 'replace-in-file',
  args,
  result: '没有找到\n原文',
  success: false,
  duration: 0,
  timestamp: 10_000,
  missed: {},
  ...more,
})
/**
 * Drops `missed`, since a record that has it is taken for a failed change whatever its `success`
 * says.
 */
const wrote = (name: string): ToolExecutionRecord => {
  const { missed: _, ...call } = failed({ path: name })
  return { ...call, success: true, changedFiles: [at(name)] }
}
const edit = (filePath: string, oldString: string, newString: string) =>
  failed({ filePath, oldString, newString })
const brokenWrite = failed({ path: 'a.html' }, { name: 'file-write', missed: { files: [at('a.html')] } })

test.each<[string, ToolExecutionRecord[], string[]]>([
  ['an edit that failed', [edit('app.js', '3001', '8080')], ['app.js 没有改成']],
  [
    'a failed edit, then an edit of another file',
    [edit('app.js', '3001', '8080'), wrote('b.js')],
    ['app.js 没有改成'],
  ],
  ['a failed edit, then a successful one', [edit('app.js', '3001', '8080'), wrote('app.js')], []],
  [
    'a successful edit, then a failed one',
    [wrote('app.js'), edit('app.js', '3001', '8080')],
    ['app.js 有的地方没有改成'],
  ],
  ['an edit whose result is already in the file', [edit('readme.md', 'port 3000', 'port 8080')], []],
  [
    'an edit with a wrong path, then one with the right path',
    [edit('src/app.js', '3000', '8080'), wrote('app.js')],
    [],
  ],
  [
    'a failed deletion of a file that does not exist',
    [failed({ path: 'old.js' }, { name: 'file-delete' })],
    [],
  ],
  ['an incomplete write', [brokenWrite, wrote('b.css')], ['a.html 没有改成']],
  [
    'a document that was not created',
    [failed({}, { missed: { isDocument: true } }), wrote('a')],
    ['文档没有生成'],
  ],
  [
    'a document that a script has created instead',
    [failed({ title: '周报' }, { missed: { isDocument: true } }), wrote('周报.docx')],
    [],
  ],
  [
    'two failed edits of the same file are reported once',
    [edit('app.js', 'x', '1'), edit('app.js', 'y', '2')],
    ['app.js 没有改成'],
  ],
  ['a failed call that would not have changed anything', [failed({}, { missed: undefined })], []],
])('%s', (_case, records, facts) => {
  expect(missedChanges(records, folder).map(({ fact }) => fact)).toEqual(facts)
})

test('includes the cause of the failure', () => {
  expect(missedChanges([edit('app.js', 'x', '1')], folder)).toMatchObject([{ cause: '没有找到 原文' }])
})
