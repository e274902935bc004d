/*
 * Checks the texts against a fixed `now`: both sides of the hour limit, a time in the future,
 * older dates and text that isn't a time.
 */
import { expect, it } from 'vitest'
import { formatNoticeTime } from './noticeTime'

const now = Date.parse('2026-03-05T12:00:00Z')

it.each([
  ['2026-03-05 11:00:00', '1 小时前'],
  ['2026-03-05 11:00:01', '59 分钟前'],
  ['2026-03-05T12:03:00Z', '刚刚'],
  ['2026-03-04 12:00:00', '1 天前'],
  ['2026-02-26 12:00:00', '2月26日'],
  ['昨天', '昨天'],
])('%s is formatted as %s', (createdAt, expected) => expect(formatNoticeTime(createdAt, now)).toBe(expected))
