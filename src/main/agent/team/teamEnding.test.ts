/*
 * Checks how the endings of several roles become one: waiting outranks unfinished, unfinished
 * outranks done, and answered remains only if no role did more.
 */
import { expect, test } from 'vitest'
import type { TurnEnding } from '../../../shared/agent/ending'
import { teamEnding } from './teamEnding'

const done: TurnEnding = { kind: 'done' }
const answered: TurnEnding = { kind: 'answered' }
const unfinished: TurnEnding = { kind: 'unfinished', reasons: ['构建没有通过'] }
const waiting: TurnEnding = { kind: 'waiting', need: '请给出密钥' }

test.each([
  ['all roles are done', [done, done], done],
  ['one role had nothing to change', [answered, done], done],
  ['all roles only answered', [answered, answered], answered],
  ['one role is unfinished', [done, unfinished], { kind: 'unfinished', reasons: ['2：构建没有通过'] }],
  ['one role waits for the user', [unfinished, waiting], { kind: 'waiting', need: '2：请给出密钥' }],
])('%s', (_what, endings, expected) => {
  // Roles are named by their position from 1, so the reason of the second one is expected as
  // "2：构建没有通过".
  const ends = endings.map((ending, at) => ({ name: String(at + 1), ending }))
  expect(teamEnding(ends)).toEqual(expected)
})
