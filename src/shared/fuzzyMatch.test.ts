/*
 * Checks which positions `fuzzyMatch` picks, and that `fuzzyScore` ranks texts by them.
 */
import { expect, test } from 'vitest'
import { fuzzyMatch, fuzzyScore } from './fuzzyMatch'

test.each([
  ['OrderItemService.java', 'service', [9, 10, 11, 12, 13, 14, 15]],
  ['OrderItemService.java', 'ois', [0, 5, 9]],
  ['OrderItemService.java', 'orditem', [0, 1, 2, 5, 6, 7, 8]],
  ['order-item2.ts', 'oi2', [0, 6, 10]],
  ['SessionServer', 'ssv', [0, 2, 10]],
  ['购物车.md', '物车', [1, 2]],
  ['anything', '', []],
  ['Cart', 'carts', undefined],
])('in %s, finds %s at the positions %j', (text, query, places) => {
  expect(fuzzyMatch(text, query)).toEqual(places)
})

// Texts are listed from worst to best. For "ois", adjacent letters give Noise.java 8 + 8 - 2 = 14,
// while two word beginnings give OrderItemService.java 12 + 12 - 4.2 = 19.8.
test.each([
  ['ab', ['xaxb', 'abc', 'ab']],
  ['service', ['SearchVoiceIndex.java', 'MyServices.java', 'Service.java']],
  ['ois', ['Noise.java', 'OrderItemService.java']],
])('for %s, the scores of %j increase', (query, texts) => {
  const scores = texts.map((text) => fuzzyScore(text, query, fuzzyMatch(text, query) ?? []))
  expect(scores).toEqual(scores.toSorted((a, b) => a - b))
})
