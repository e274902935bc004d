import { expect, test } from 'vitest'
import { buildRepeatPrefix, type EventHintCounters, trackEventHint } from './eventHints'

test('a correction says how often its kind was sent before', () => {
  let table: EventHintCounters = {}
  const prefixes = (['say-do', 'over-verify', 'say-do', 'say-do'] as const).map((kind, at) => {
    const { counter, hintCounters } = trackEventHint(table, kind, [2, 3, 5, 6][at]!)
    table = hintCounters
    return buildRepeatPrefix(kind, counter)
  })
  expect(prefixes.slice(0, 2)).toEqual(['', ''])
  expect(prefixes[3]).toContain('第 3 次同类拦截（say-do）｜自第 3 轮起')
  expect(prefixes[3]).toContain('你此前已收到 2 次同类提示')
})
