/*
 * Feeds short call histories, oldest first, to the check made before a round and to the one made
 * after a batch. Expected texts are only parts of the order given to the model, and undefined
 * means that no hint may appear.
 */
import { expect, it } from 'vitest'
import type { RecentToolCall } from '../../calls/CallMemory'
import { repetitionHint, repetitionWarning } from './repetitionHints'

/** "file-write a.ts" succeeds, "file-write a.ts!" fails. */
function calls(...told: string[]): RecentToolCall[] {
  return told.map((text, iteration) => {
    // The mark is removed before the text is split, so `shell-exec t!` and `shell-exec t` get the
    // same signature and differ only in `success`. The split at spaces allows just one word after
    // the tool.
    const [name = '', object = ''] = text.replace('!', '').split(' ')
    const args = name === 'shell-exec' ? { command: object } : { path: object }
    return { name, iteration, success: !text.endsWith('!'), signature: JSON.stringify(args), args }
  })
}

// Successes of the tool are compared with the count of the leading file. Three good writes of `a`
// give 3 and 3, hence the message about rewriting. A failure gives 2 and 3, and a good write of
// `b` beside them 4 and 3, so both get the general message.
it.each<[string, string[], string | undefined]>([
  [
    'one file written again and again',
    ['file-write a', 'file-write a', 'ls x', 'file-write a'],
    '「a」反复重写 3 次',
  ],
  [
    'one file, with a failure',
    ['file-write a', 'file-write a!', 'ls x', 'file-write a'],
    '没有取得实质性进展',
  ],
  [
    'another file beside it',
    ['file-write a', 'file-write a', 'file-write a', 'file-write b'],
    '没有取得实质性进展',
  ],
  ['several files', ['file-write a', 'file-write b', 'file-write c', 'file-write d'], undefined],
  [
    'a failing command',
    ['shell-exec b', 'shell-exec t!', 'shell-exec t!', 'shell-exec c'],
    '重复命令: t 执行了 2 次',
  ],
  [
    'install, build, test, start',
    ['shell-exec i', 'shell-exec b', 'shell-exec t', 'shell-exec s'],
    undefined,
  ],
  ['several files read', ['file-read a', 'file-read b', 'file-read c', 'file-read d'], undefined],
  ['one file read twice', ['ls x', 'file-read a', 'file-read b', 'file-read a'], '「a」已被读取 2 次'],
  ['too few calls', ['file-read a', 'file-read a', 'file-read a'], undefined],
])('before a round, %s', (_case, told, text) => {
  const warning = repetitionWarning(calls(...told))
  if (text) expect(warning?.order).toContain(text)
  else expect(warning).toBeUndefined()
})

// The number is the round, and the flag tells whether the model has already been told that it is
// stuck. A missing file is reported as early as round 2 and with only three calls, while an
// identical call needs three occurrences, round 6 and an unset flag.
it.each<[string, string[], number, boolean, string | undefined]>([
  [
    'a missing file read twice',
    ['file-read a!', 'ls x', 'file-read a!'],
    2,
    false,
    '2 次读取同一个文件路径但均失败',
  ],
  ['a call made three times', ['ls x', 'ls x', 'ls y', 'ls x'], 6, false, '同一个工具调用 3 次'],
  ['a call made three times, early', ['ls x', 'ls x', 'ls y', 'ls x'], 5, false, undefined],
  ['a call made three times, and told so', ['ls x', 'ls x', 'ls y', 'ls x'], 6, true, undefined],
  ['a call made twice', ['ls x', 'ls x', 'ls y', 'ls z'], 9, false, undefined],
])('after a batch, %s', (_case, told, round, stuckReported, text) => {
  const hint = repetitionHint({ recentToolCalls: calls(...told), stuckReported }, round)
  if (text) expect(hint?.order).toContain(text)
  else expect(hint).toBeUndefined()
})
