/*
 * Checks the texts for schedules, next runs and last runs against a fixed current time. The cases
 * sit on either side of the limits where the wording changes, and on states where several
 * descriptions could apply.
 */
import { expect, it } from 'vitest'
import type { Automation } from '../../stores/automations/automation'
import { describeLastRun, describeNextRun, describeSchedule, formatNextRun } from './describeAutomation'

/**
 * A Friday at 20:00 local time, so 25 hours later is still tomorrow, but 30 hours later is already
 * Sunday.
 */
const now = new Date('2026-12-25T20:00').getTime()
const HOUR = 3_600_000
/**
 * A daily automation without a dailyTime, so cases that leave it out also test the default of
 * 09:00.
 */
const automation = (fields: Partial<Automation>): Automation => ({
  ...{ id: 'a', name: '', prompt: '', type: 'loop', frequencyType: 'daily', runCount: 0 },
  ...{ status: 'active', createdAt: now },
  ...fields,
})

// Half a minute rounds down to 0 minutes. After 30 hours the run is less than two days away, yet
// it falls on the 27th, so it gets a date and not the word for tomorrow.
it.each([
  [-1, '即将运行'],
  [30_000, '0 分钟后'],
  [5 * HOUR, '5 小时后'],
  [25 * HOUR, '明天 21:00'],
  [30 * HOUR, '12/27 02:00'],
  [50 * HOUR, '12/27 22:00'],
])('a run in %i ms', (ms, expected) => {
  expect(formatNextRun(now + ms, now)).toBe(expected)
})

// The one-time cases differ in whether the last run came before or after the planned time: a run
// at 19:59 doesn't complete one planned for 22:00. The last case shows that a running automation
// is described as such even while it is paused.
it.each<[Partial<Automation>, string, string]>([
  [{ dailyTime: '21:00', selectedDays: [0, 1, 2, 3, 4, 5, 6] }, '每天 21:00', '→ 下次自动运行: 1 小时后'],
  [{ dailyTime: '21:00', selectedDays: [1, 3] }, '每天 21:00 · 仅周一、三', '→ 下次自动运行: 12/28 21:00'],
  [{ dateRange: { from: '', to: '2026-12-24' } }, '每天 09:00', '已过生效日期区间'],
  [
    { frequencyType: 'interval', intervalNum: 2, intervalUnit: 'hours' },
    '每 2 小时',
    '→ 下次自动运行: 2 小时后',
  ],
  [
    { frequencyType: 'once', onceDateTime: '2026-12-25T22:00', lastRun: now - 1 },
    '单次 · 2026-12-25 22:00',
    '→ 下次自动运行: 2 小时后',
  ],
  [
    { frequencyType: 'once', onceDateTime: '2026-12-25T19:00', lastRun: now - 1 },
    '单次 · 2026-12-25 19:00',
    '✓ 已完成',
  ],
  [
    { frequencyType: 'once', onceDateTime: '2026-12-25T19:00', lastRun: now - 1, lastRunStatus: 'failed' },
    '单次 · 2026-12-25 19:00',
    '上次执行没有完成 · 可以再运行一次',
  ],
  [{ status: 'failed' }, '每天 09:00', '上次执行失败 · 调度已停止'],
  [{ status: 'paused', lastRunStatus: 'running' }, '每天 09:00', '正在执行'],
])('%o', (fields, schedule, next) => {
  expect(describeSchedule(automation(fields))).toBe(schedule)
  expect(describeNextRun(automation(fields), now)).toBe(next)
})

// Ages are rounded down to whole units, so 49 hours count as 2 days.
it.each([
  [undefined, '从未运行'],
  [now - 1000, '刚刚'],
  [now - 59 * 60_000, '59 分钟前'],
  [now - 23 * HOUR, '23 小时前'],
  [now - 49 * HOUR, '2 天前'],
])('run last at %s', (lastRun, expected) => {
  expect(describeLastRun(automation({ lastRun }), now)).toBe(expected)
})
