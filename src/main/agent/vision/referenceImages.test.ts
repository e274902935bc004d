/*
 * Saves attachments into a fresh temporary project for each test and checks when saveReferences
 * reuses a file and when it makes another.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { saveReferences } from './referenceImages'

let project = ''
beforeEach(() => void (project = mkdtempSync(join(tmpdir(), 'references-'))))
afterEach(() => rmSync(project, { recursive: true, force: true }))

it('the same file is saved once, and a copy that a task has changed is not overwritten', async () => {
  const save = async (text: string) => {
    const file = { name: '合同.docx', extension: 'docx', bytes: Buffer.from(text) }
    return (await saveReferences([file], join(project, '.quorvel')))[0]!
  }
  const first = await save('原文')
  utimesSync(first, 1, 1) // images are also identified by their modification time
  expect(await save('原文')).toBe(first)
  // The 1 second set above reads back as 1000 ms, so this shows that the second save didn't write
  // the file again.
  expect(statSync(first).mtimeMs).toBe(1000)
  expect(await save('另一份')).not.toBe(first)

  // The first copy no longer equals the bytes, so saveReference goes on to copy 2, whose name has
  // "-2-" after the hash.
  writeFileSync(first, '改过')
  const second = await save('原文')
  expect([first, second].map((path) => readFileSync(path, 'utf8'))).toEqual(['改过', '原文'])
})
