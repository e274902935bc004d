import { expect, test } from 'vitest'
import type { TurnEnding } from '../../../shared/agent/ending'
import { teamEnding } from './teamEnding'

const done: TurnEnding = { kind: 'done' }
const answered: TurnEnding = { kind: 'answered' }
const unfinished: TurnEnding = { kind: 'unfinished', reasons: ['构建没有通过'] }
const waiting: TurnEnding = { kind: 'waiting', need: '请给出密钥' }

test.each([
  ['all have done their part', [done, done], done],
  ['one rightly had nothing to do', [answered, done], done],
  ['all only had to answer', [answered, answered], answered],
  ['one has left something open', [done, unfinished], { kind: 'unfinished', reasons: ['2：构建没有通过'] }],
  ['one waits for the user', [unfinished, waiting], { kind: 'waiting', need: '2：请给出密钥' }],
])('%s', (_what, endings, expected) => {
  const ends = endings.map((ending, at) => ({ name: String(at + 1), ending }))
  expect(teamEnding(ends)).toEqual(expected)
})
