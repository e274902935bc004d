import { expect, it } from 'vitest'
import { compareStores } from './compareStores'

const stamps = (times: Record<string, number>) =>
  Object.entries(times).map(([id, changedAt]) => ({ id, changedAt }))

it.each([
  ['the same', { a: 1 }, { a: 1 }, [], {}],
  ['missing on either side', { a: 1 }, { b: 1 }, [], { toPush: ['a'], toPull: ['b'] }],
  ['newer on either side', { a: 2, b: 1 }, { a: 1, b: 2 }, [], { toPush: ['a'], toPull: ['b'] }],
  ['without a time of its own', { a: -1 }, { a: 0 }, [], { toPull: ['a'] }],
  ['deleted there, changed here since', { a: 9, b: 1 }, { b: 1 }, ['a'], {}],
  ['deleted there, but its record is still on the way out', {}, { a: 1 }, ['a'], {}],
])('two stores exchange what is newer: %s', (_, own, other, deleted, expected) => {
  expect(compareStores(stamps(own as never), stamps(other as never), deleted)).toEqual({
    toPull: [],
    toPush: [],
    ...expected,
  })
})
