/*
 * Checks the count of repeated corrections and the text that announces them.
 */
import { expect, test } from 'vitest'
import { buildRepeatPrefix, type EventHintCounters, trackEventHint } from './eventHints'

test('a correction says how often its kind was sent before', () => {
  let table: EventHintCounters = {}
  const prefixes = [2, 3, 5].map((round) => {
    const { counter, hintCounters } = trackEventHint(table, 'json-parse-error', round)
    table = hintCounters
    return buildRepeatPrefix('json-parse-error', counter)
  })
  expect(prefixes[0]).toBe('')
  // Rounds count from 0, so the first correction, in round 2, is reported as round 3.
  expect(prefixes[2]).toContain('第 3 次同类拦截（json-parse-error）｜自第 3 轮起')
  expect(prefixes[2]).toContain('你此前已收到 2 次同类提示')
})
