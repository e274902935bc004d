/*
 * Checks `isRepeated` and `makesNoProgress` on handmade records, so no tool runs. Both take a call
 * and the calls before it, oldest first. The helpers build the kinds of call that are judged
 * differently: a command whose output counts, a write, and a command that waits.
 */
import { expect, test } from 'vitest'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { makesNoProgress } from './makesNoProgress'
import { isRepeated } from './isRepeated'

const record = (
  name: string,
  args: object,
  more: Partial<ToolExecutionRecord> = {},
): ToolExecutionRecord => ({
  ...{ name, args: { ...args }, result: 'ok', success: true, duration: 5, timestamp: 1 },
  ...more,
})
const tests = (result: string) => record('shell-exec', { command: 'npm test' }, { result })
/**
 * `write('b', 'a')` changes the file. `write('b', 'b')` reports a previous content but no changed
 * file, which is how `isRepeated` recognises a write without effect, even with no earlier calls.
 */
const write = (content: string, beforeContent: string) =>
  record(
    'file-write',
    { path: 'a', content },
    { beforeContent, ...(content !== beforeContent && { changedFiles: ['/w/a'] }), result: beforeContent },
  )
/**
 * The word `sleep` exempts this command from `isRepeated`, so only the limit in `makesNoProgress`
 * can stop it.
 */
const poll = record('shell-exec', { command: 'sleep 20; gh run view' })

test.each<[string, ToolExecutionRecord, ToolExecutionRecord[], boolean]>([
  ['a first call', tests('1 passed (12ms)'), [], false],
  [
    'tests whose output differs only in times',
    tests('1 passed (9 ms) 10:20:31'),
    [tests('1 passed (12 ms) 10:20:05')],
    true,
  ],
  [
    'a command that differs only in its stated purpose',
    record('shell-exec', { command: 'ls', purpose: '看文件' }),
    [record('shell-exec', { command: 'ls', purpose: '再看一下' })],
    true,
  ],
  ['tests with a different result', tests('2 passed'), [tests('1 passed')], false],
  ['tests after a change', tests('1 failed'), [tests('1 failed'), write('b', 'a')], false],
  ['tests after a write of the same content', tests('1 failed'), [tests('1 failed'), write('b', 'b')], true],
  ['a write of the same content', write('b', 'b'), [], true],
  ['a write of other content', write('b', 'a'), [write('a', 'b')], false],
  ['a call that waits', poll, [poll], false],
])('%s', (_case, call, earlier, expected) => {
  expect(isRepeated(call, earlier)).toBe(expected)
})

test.each<[string, string, boolean]>([
  ['a command that has failed', '{"success": false, "exitCode": 1, "stdout": "1 failed"}', false],
  ['a command that was refused', '{"success": false, "isRefused": true}', true],
  ['a missing file', '文件不存在：a.ts', true],
])('%s counts as progress only if there is new output', (_case, result, expected) => {
  // All three calls have failed. Only the first result carries an `exitCode`, which shows that the
  // command really ran and its output may be of use.
  const call = record('shell-exec', { command: 'npm test' }, { result, success: false })
  expect(makesNoProgress(call, [])).toBe(expected)
  // With the same call before it, the first case fails too, now because its output is repeated.
  expect(makesNoProgress(call, [call])).toBe(true)
})

test('switching back and forth and endless waiting are no progress', () => {
  const there = write('b', 'a')
  const back = write('a', 'b')
  // The first way back starts from `b`, a content no earlier write started from, so it still
  // counts as progress.
  expect(makesNoProgress(back, [there])).toBe(false)
  // Writing `b` over `a` a second time closes the circle. `isRepeated` does not see it, because
  // `back` changed the file in between.
  expect(makesNoProgress(there, [there, back])).toBe(true)
  const polls = Array.from({ length: 15 }, () => poll)
  // 14 earlier polls are still below the limit of 15; the full list reaches it.
  expect(makesNoProgress(poll, polls.slice(1))).toBe(false)
  expect(makesNoProgress(poll, polls)).toBe(true)
  // The count starts anew after a change to a file, so none of the 15 polls counts here.
  expect(makesNoProgress(poll, [...polls, there])).toBe(false)
})
