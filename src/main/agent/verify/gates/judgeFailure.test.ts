/*
 * Runs judgeFailure on a failed build with an output from now and one from before the task, and
 * checks whether the failure still counts against it.
 */
import { expect, test } from 'vitest'
import { judgeFailure } from './judgeFailure'

const judge = (goal: string, output: string, before: string) =>
  judgeFailure({
    name: '构建',
    result: { ok: false, output },
    script: undefined,
    folder: '/w',
    state: { goal, toolExecutions: [] },
    // Without a script nothing is looked up in the records, so the earlier output is supplied
    // here.
    lookBefore: async () => before,
  })

test.each([
  ['an old failure is no fault of the task', '加上乘法', 'error: old', 'error: old', { ok: true }],
  [
    'unless the goal wants it gone',
    '加上乘法，要能 npm run build',
    'error: old',
    'error: old',
    { ok: false },
  ],
  ['also one in words that nobody knows', '加上乘法', '没有导出', '没有导出', { ok: true }],
  [
    'which is told as it is when it changes',
    '加上乘法',
    '没有导出',
    '没有它',
    { ok: false, output: '没有导出' },
  ],
])('%s', async (_case, goal, output, before, expected) => {
  expect(await judge(goal, output, before)).toMatchObject(expected)
})
