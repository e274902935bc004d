/*
 * Checks who may read a conversation's record and which turns it shows, using real files in a
 * temporary folder. `recordOf` creates a new object for each call, so whatever carries over from
 * one call to the next lies on disk.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { LLMMessage } from '../../../models/request/types'
import { isOffLimits, resolveToolPath } from '../../../workspace/folders/pathRules'
import { TurnFiles } from './TurnFiles'

let root = ''
beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'record-'))
  process.env.QUORVEL_USER_DATA = join(root, 'data')
})
afterAll(() => {
  delete process.env.QUORVEL_USER_DATA
  rmSync(root, { recursive: true, force: true })
})

const recordOf = (conversationId: string, taskId = 't1') =>
  new TurnFiles(join(root, 'data/turns')).recordFor(conversationId, taskId)
/**
 * The record takes a user's words from `said`; a message with `content` alone would be left out.
 */
const said = (text: string): LLMMessage => ({ role: 'user', content: text, said: text })

it('only the file tools of its own conversation can read a record', () => {
  // Both records use the task id t1, so only the conversation's folder tells their paths apart.
  const [own, other] = [recordOf('a'), recordOf('b')].map((record) => {
    record.add([said('口令是芝麻')])
    return record.files()[0]!.path
  })
  const place = { workspacePath: root, recordFolder: recordOf('a').folder }
  expect(resolveToolPath(own!, place, 'read')).toBe(own)
  // The last path lies beside the record folder, where the turn's own messages are stored.
  for (const [path, use] of [
    [own!, 'write'],
    [own!, 'delete'],
    [other!, 'read'],
    [join(recordOf('a').folder, '../t1.jsonl'), 'read'],
  ] as const)
    expect(() => resolveToolPath(path, place, use)).toThrow('只有用户自己能打开这里')
  expect(isOffLimits(own!)).toBe(true) // commands can't read it
})

it('what a withdrawn turn has recorded is hidden until the turn is restored', async () => {
  recordOf('c', 't1').add([said('留下的话')])
  // The id t10 begins with t1, so `showOnly` must compare file names including the dot after the
  // id, or this file would stay visible.
  recordOf('c', 't10').add([said('撤回的话')])
  const textsAfter = async (...tasks: string[]) => {
    await recordOf('c').showOnly(tasks)
    return recordOf('c')
      .files()
      .map(({ text }) => text)
      .join('')
  }
  // A turn without a record, such as t2, does no harm. The next call names t10 again, which moves
  // its file back.
  expect(await textsAfter('t1', 't2')).toMatch(/^【用户】\n留下的话\s*$/)
  expect(await textsAfter('t1', 't10')).toMatch(/留下的话[^]*撤回的话/)
})
