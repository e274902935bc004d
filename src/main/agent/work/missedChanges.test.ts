/*
 * Feeds missedChanges with handmade call records and states which failed calls still count once
 * later calls are considered. Two files are rewritten before each test, small helpers build the
 * records, and a table pairs each list with the expected facts. The order within a list matters,
 * because a failed call is weighed against the calls after it.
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
    // 1 second lies before the records' timestamp of 10,000 ms, so these writes don't look like
    // changes made after a call.
    utimesSync(at(name), 1, 1)
  }
})

/**
 * An empty missed object is truthy, so it marks a change that didn't come about. The overrides are
 * spread last, so a case can replace it, even with undefined.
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
 * Derives a successful call from a failed one. The missed field is taken out, so that the record
 * itself is never counted as missed.
 */
const wrote = (name: string): ToolExecutionRecord => {
  const { missed: _, ...call } = failed({ path: name })
  return { ...call, success: true, changedFiles: [at(name)] }
}
const edit = (filePath: string, oldString: string, newString: string) =>
  failed({ filePath, oldString, newString })
/**
 * a.html isn't created in the folder, so no later modification time can make up for this write.
 */
const brokenWrite = failed({ path: 'a.html' }, { name: 'file-write', missed: { files: [at('a.html')] } })

test.each<[string, ToolExecutionRecord[], string[]]>([
  ['an edit that failed', [edit('app.js', '3001', '8080')], ['app.js 没有改成']],
  [
    'another file doesn’t make up for it',
    [edit('app.js', '3001', '8080'), wrote('b.js')],
    ['app.js 没有改成'],
  ],
  ['a later edit does', [edit('app.js', '3001', '8080'), wrote('app.js')], []],
  ['the result stands there already', [edit('readme.md', 'port 3000', 'port 8080')], []],
  ['the path was only guessed', [edit('src/app.js', '3000', '8080'), wrote('app.js')], []],
  ['a file that was to be deleted is gone', [failed({ path: 'old.js' }, { name: 'file-delete' })], []],
  ['a write that broke off', [brokenWrite, wrote('b.css')], ['a.html 没有改成']],
  [
    'a document that was not made',
    [failed({}, { missed: { isDocument: true } }), wrote('a')],
    ['文档没有生成'],
  ],
  [
    'a document that a script has made in its place',
    [failed({ title: '周报' }, { missed: { isDocument: true } }), wrote('周报.docx')],
    [],
  ],
  ['the same fault is told once', [edit('app.js', 'x', '1'), edit('app.js', 'y', '2')], ['app.js 没有改成']],
  ['a call that was to change nothing', [failed({}, { missed: undefined })], []],
])('%s', (_case, records, facts) => {
  expect(missedChanges(records, folder).map(({ fact }) => fact)).toEqual(facts)
})

test('the cause comes along for the model', () => {
  expect(missedChanges([edit('app.js', 'x', '1')], folder)).toMatchObject([{ cause: '没有找到 原文' }])
})
