/*
 * Checks that a request from 23:30 of the day before is left out.
 */
import { expect, it } from 'vitest'
import { usageOfToday } from './usageFigures'

it('counts today’s requests by hour', () => {
  // Built in local time, like the hours it is compared with, whatever the time zone.
  const at = (day: number, hour: number) => ({ ts: new Date(2026, 2, day, hour, 30).getTime(), tokens: 10 })
  const { requests, tokens, hourly } = usageOfToday([at(4, 23), at(5, 0), at(5, 9), at(5, 9)], at(5, 10).ts)
  expect({ requests, tokens }).toEqual({ requests: 3, tokens: 30 })
  expect(hourly.map((count, hour) => [hour, count]).filter(([, count]) => count)).toEqual([
    [0, 1],
    [9, 2],
  ])
})
