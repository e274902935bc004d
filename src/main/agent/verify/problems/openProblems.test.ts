/*
 * Runs the problem finders on real files in a temporary folder. `write` changes a file through the
 * backup service and turns the outcome into a record, and `problemsOf` shortens the found problems
 * to kind and fact. Because the finders also look at the disk, a test can delete a file and expect
 * another answer from the same records.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { Requirement, ToolExecutionRecord } from '../../../../shared/agent/work'
import { changeFile } from '../../../workspace/history/changeFile'
import { initFileBackupService } from '../../../workspace/history/FileBackupService'
import { changesOf } from '../../outcome/changesOf'
import { openProblems } from './openProblems'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'problems-'))
  // The history lies beside the folder, not in it, so its files are no part of the workspace under
  // test.
  initFileBackupService(`${folder}-history`)
})
afterEach(() =>
  [folder, `${folder}-history`].forEach((place) => rmSync(place, { recursive: true, force: true })),
)

const at = (name: string) => join(folder, name)
const call = (more: Partial<ToolExecutionRecord>): ToolExecutionRecord => ({
  ...{ name: 'file-write', args: {}, result: '', success: true, duration: 0, timestamp: 1 },
  ...more,
})

/** Writes a text as a file tool does. */
async function write(name: string, text: string): Promise<ToolExecutionRecord> {
  const edit = (before?: string) => ({ text, isNew: before === undefined })
  const { backupId, isNew, isUnchanged } = await changeFile(at(name), { taskId: 't' }, edit)
  if (isUnchanged) return call({ isLook: true })
  const changeIds = [backupId!]
  // `beforeContent` is null only for a file that this write created; for others the key is absent.
  return call({ changedFiles: [at(name)], changeIds, ...(isNew && { beforeContent: null }) })
}

async function problemsOf(records: ToolExecutionRecord[], requirements: Requirement[] = []) {
  const found = await openProblems({ records, workspacePath: folder, requirements })
  return found.map(({ kind, fact }) => `${kind}: ${fact}`)
}

it('finds written files that their own language cannot read, unless they were broken before', async () => {
  // This file was broken before the task, so the text `{`, which is broken too, isn't reported.
  writeFileSync(at('old.json'), '{{')
  const records = [await write('old.json', '{'), await write('app.js', 'const a = (1\nconst b = [2\n')]
  expect(await problemsOf(records)).toEqual(['doubt: app.js 有语法错误，无法使用'])
  // The brackets now match, but `a` is declared twice. The file has two records and is still
  // reported once.
  records.push(await write('app.js', 'const a = 1\nconst a = 2\n'))
  expect(await problemsOf(records)).toHaveLength(1)
  records.push(await write('app.js', 'const a = 1\n'))
  expect(await problemsOf(records)).toEqual([])
})

it('finds a deletion that nobody has allowed, as long as the file is there', async () => {
  writeFileSync(at('old.txt'), '')
  const records = [call({ success: false, isDeclined: true, unanswered: { deletes: [at('old.txt')] } })]
  expect(await problemsOf(records)).toEqual(['doubt: old.txt 没有删除：没有人回答能否删除'])
  // The records stay the same; the absence of the file alone settles the question.
  rmSync(at('old.txt'))
  expect(await problemsOf(records)).toEqual([])
})

it('finds planned files that exist nowhere, and new files with names of scratch files', async () => {
  mkdirSync(at('pages'))
  writeFileSync(at('pages/about.html'), '')
  // `home.html` gets written and `about.html` exists in another folder, so only `login.html` is
  // missing.
  const targetFiles = ['home.html', 'about.html', 'login.html']
  const plan: Requirement = { title: '', description: '', priority: 'high', dependencies: [], status: 'done' }
  const records = [await write('home.html', ''), await write('__tmp_check.js', '')]
  expect(await problemsOf(records, [{ ...plan, targetFiles }])).toEqual([
    'doubt: login.html 不存在',
    'hint: __tmp_check.js',
  ])
})

it('an edit that was taken back, and a write of the same text, are no changes', async () => {
  writeFileSync(at('a.txt'), 'one')
  const records = [await write('a.txt', 'one'), await write('a.txt', 'two'), await write('b.txt', 'new')]
  expect(await changesOf(records)).toEqual([at('a.txt'), at('b.txt')])
  // This restores the text from before the first write, so the two real edits cancel out. `b.txt`
  // didn't exist at first and is gone again.
  records.push(await write('a.txt', 'one'))
  rmSync(at('b.txt'))
  expect(await changesOf(records)).toEqual([])
})
