/*
 * Runs the real change, delete and read functions on temporary folders and compares the bytes left
 * on disk. Two tests swap a folder for a link in the middle of an operation, through a callback
 * that the operation itself calls, so the timing needs no delays. The table test appends one
 * letter to files in several encodings.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'

import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, test, vi } from 'vitest'
import type { TextEncoding } from '../../../shared/text/encodings'
import { documentBytes } from '../../base/documents/readDocument'
import { changeFile, deleteFile } from './changeFile'

it.skipIf(process.platform !== 'linux')(
  'writes nothing outside if a folder becomes a link during the change',
  async () => {
    const top = realpathSync(mkdtempSync(join(tmpdir(), 'links-')))
    for (const name of ['outside', 'project/src']) mkdirSync(join(top, name), { recursive: true })
    for (const name of ['outside', 'project/src']) writeFileSync(join(top, name, 'a.txt'), 'old')
    // The callback runs after the old text is read and before the new one is written, so the swap
    // falls between the two.
    const change = changeFile(join(top, 'project/src/a.txt'), { withoutHistory: true }, () => {
      renameSync(join(top, 'project/src'), join(top, 'project/lib'))
      symlinkSync(join(top, 'outside'), join(top, 'project/src'))
      return { text: 'new' }
    })
    await expect(change).rejects.toThrow('链接指向允许的目录之外')
    expect(readFileSync(join(top, 'outside/a.txt'), 'utf8')).toBe('old')
    // A folder that doesn't exist yet must still be created by the write.
    await changeFile(join(top, 'project/new/b.txt'), { withoutHistory: true }, () => ({ text: 'new' }))
    expect(existsSync(join(top, 'project/new/b.txt'))).toBe(true)
  },
)

// The added x is 78 in Big5 and UTF-8, but 7800 in UTF-16 LE. In the last row, e4bbb7 is one UTF-8
// character, while Big5 would leave b7 without its second byte.
test.each<[string, from: TextEncoding, before: string, after: string]>([
  ['keeps the chosen encoding', 'Big5', 'bbf9', 'bbf978'],
  ['adds no byte-order mark to a file without one', 'UTF-16 LE', 'f74e', 'f74e7800'],
  ['keeps the encoding that another program has given the file since', 'Big5', 'e4bbb7', 'e4bbb778'],
])('%s', async (_, from, before, after) => {
  const path = join(realpathSync(mkdtempSync(join(tmpdir(), 'encodings-'))), 'a.txt')
  writeFileSync(path, before, 'hex')
  await changeFile(path, { withoutHistory: true }, (text) => ({ text: `${text}x` }), { from })
  expect(readFileSync(path, 'hex')).toBe(after)
})

it.skipIf(process.platform !== 'linux')(
  'deletes and reads nothing outside if a folder becomes a link after the check',
  async () => {
    const top = realpathSync(mkdtempSync(join(tmpdir(), 'links-')))
    for (const name of ['outside', 'project']) mkdirSync(join(top, name))
    for (const name of ['outside', 'project']) writeFileSync(join(top, name, 'a.docx'), 'old')
    const path = join(top, 'project/a.docx')
    // As `checkPlace`, this runs once the path has been resolved and before anything is deleted.
    const swap = () => {
      renameSync(join(top, 'project'), join(top, 'moved'))
      symlinkSync(join(top, 'outside'), join(top, 'project'))
    }
    const deleted = deleteFile(path, { withoutHistory: true, checkPlace: swap })
    await expect(deleted).rejects.toThrow('链接指向允许的目录之外')
    expect(existsSync(join(top, 'outside/a.docx'))).toBe(true)
    // The link is still in place, so the check must receive the location it leads to, not the
    // requested path.
    const checkPlace = vi.fn()
    await documentBytes(path, checkPlace)
    expect(checkPlace).toHaveBeenCalledWith(join(top, 'outside/a.docx'))
  },
)
