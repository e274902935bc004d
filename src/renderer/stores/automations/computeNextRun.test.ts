/*
 * Checks the three time calculations for automations against fixed moments around 2026-12-25, so
 * no test depends on the current clock. Each table row overrides a few fields of a default
 * automation, and `at` and `localTime` translate between readable local times and milliseconds.
 * The first table covers the next run, the second the latest daily run that was missed, and the
 * third whether an interval ended while the program was closed.
 */
import { expect, it } from 'vitest'
import { localTime, type Automation } from './automation'
import { computeNextRun, isIntervalOverdue, lastMissedRun } from './computeNextRun'

/** Returns a time on 2026-12-25, which is a Friday. */
const at = (time: string) => new Date(time.includes('T') ? time : `2026-12-25T${time}`).getTime()

/**
 * Without `intervalNum` and `intervalUnit`, the default automation is an interval of 30 minutes,
 * counted from 10:00 because it has no `lastRun`.
 */
const automationWith = (fields: Partial<Automation>): Automation => ({
  ...{ id: 'a', name: '', prompt: '', type: 'loop', frequencyType: 'interval', runCount: 0 },
  ...{ status: 'active', createdAt: at('10:00') },
  ...fields,
})

/**
 * Drops the date from results on 2026-12-25, so an expected value that still has a date shows that
 * the run falls on another day.
 */
function nextRun(fields: Partial<Automation>, reference: string): string | null {
  const next = computeNextRun(automationWith(fields), at(reference))
  return next === null ? null : localTime(next).replace('2026-12-25T', '')
}

/**
 * There is no `dailyTime` here, so these rows rely on the default of 09:00.
 */
const daily = { frequencyType: 'daily' } as const
const once = { frequencyType: 'once', onceDateTime: '2026-12-25T16:30' } as const
const halfHours = { intervalNum: 30, intervalUnit: 'minutes' } as const
/**
 * An empty `to` means that the range has no end.
 */
const tomorrow = { from: '2026-12-26', to: '' }

// From the creation at 10:00, the first half-hour ends at 10:30; at 10:45 one more step is needed,
// which gives 11:00. A last run at 10:45:10 puts the next one at 11:15:10, slightly more than one
// step ahead of 10:45, and this must not be taken for a clock that was set back. Only a larger
// distance, as with the last run in 2027, moves the time back by whole steps. A missed one-time
// run is due at the reference itself, hence 18:00.
it.each<[string, Partial<Automation>, string, string | null]>([
  ['daily, before its time', daily, '08:59:30', '09:00:00'],
  ['daily, at its time', daily, '09:00', '09:00:00'],
  ['daily, after its time', daily, '09:00:01', '2026-12-26T09:00:00'],
  ['on Fridays', { ...daily, dailyTime: '10:00', selectedDays: [5] }, '10:00:01', '2027-01-01T10:00:00'],
  ['daily from tomorrow on', { ...daily, dateRange: tomorrow }, '08:00', '2026-12-26T09:00:00'],
  ['an interval, counted from the creation', halfHours, '10:45', '11:00:00'],
  ['an interval, counted from the last run', { ...halfHours, lastRun: at('10:30:05') }, '10:31', '11:00:05'],
  ['an interval long past', { ...halfHours, createdAt: at('2020-01-01T10:10') }, '10:45', '11:10:00'],
  [
    'an interval last run on a day that the clock has been set back from',
    { ...halfHours, lastRun: at('2027-03-01T10:10') },
    '10:45',
    '11:10:00',
  ],
  ['an interval run a moment ago', { ...halfHours, lastRun: at('10:45:10') }, '10:45', '11:15:10'],
  ['an interval from tomorrow on', { ...halfHours, dateRange: tomorrow }, '10:45', '2026-12-26T00:00:00'],
  [
    'an interval longer than its range',
    { intervalNum: 9, intervalUnit: 'days', dateRange: { from: '2026-12-26', to: '2026-12-27' } },
    '10:45',
    '2026-12-26T00:00:00',
  ],
  [
    'an interval whose range has begun with a run',
    { ...halfHours, dateRange: { from: '2026-12-25', to: '' }, createdAt: 0, lastRun: at('00:00:07') },
    '00:00:08',
    '00:30:07',
  ],
  ['an interval on Mondays', { ...halfHours, selectedDays: [1] }, '10:45', '2026-12-28T00:00:00'],
  ['a range that has ended', { ...daily, dateRange: { from: '', to: '2026-12-24' } }, '08:00', null],
  ['the last day of a range', { ...daily, dateRange: { from: '', to: '2026-12-25' } }, '08:00', '09:00:00'],
  ['once, ahead', once, '10:00', '16:30:00'],
  ['once, missed', once, '18:00', '18:00:00'],
  ['once, switched on after its time', { ...once, activeSince: at('17:00') }, '18:00', null],
  ['once, done', { ...once, lastRun: at('16:30:02') }, '18:00', null],
  ['once, tried before its time', { ...once, lastRun: at('11:00') }, '12:00', '16:30:00'],
  ['once, without a time', { frequencyType: 'once', onceDateTime: '' }, '10:00', null],
  ['paused', { ...daily, status: 'paused' }, '08:00', null],
])('%s', (_, fields, reference, expected) => {
  expect(nextRun(fields, reference)).toBe(expected)
})

it.each<[string, Partial<Automation>, string | undefined]>([
  ['daily', daily, '2026-12-25T09:00:00'],
  ['daily, on Mondays', { ...daily, selectedDays: [1] }, '2026-12-21T09:00:00'],
  ['an interval, which runs later anyway', halfHours, undefined],
  ['paused', { ...daily, status: 'paused' }, undefined],
  ['once, which runs later anyway', once, undefined],
])('the latest run missed: %s', (_, fields, expected) => {
  // This lies 84 days back, further than the 14 days that are searched: after the first run found,
  // the search jumps to 14 days before `now`.
  const since = at('2026-10-02T10:00')
  const missed = lastMissedRun(automationWith({ createdAt: since, ...fields }), since, at('10:00'))
  expect(missed && localTime(missed)).toBe(expected)
})

it.each<[string, Partial<Automation>, boolean]>([
  ['each day in the evening', { intervalNum: 1, intervalUnit: 'days' }, true],
  ['not ended yet', { intervalNum: 2, intervalUnit: 'days' }, false],
  ['not on this day', { ...halfHours, selectedDays: [4] }, false],
  ['after its last day', { ...halfHours, dateRange: { from: '', to: '2026-12-24' } }, false],
  ['daily', daily, false],
  ['paused', { ...halfHours, status: 'paused' }, false],
])('an interval that has ended while the program was closed: %s', (_, fields, expected) => {
  // One day later is 20:00 on the 24th, which has passed by 09:00 on the 25th; two days later is
  // still ahead. Thursday (4) fails because the 25th is a Friday, although a run was due on the
  // 24th.
  const lastRun = at('2026-12-23T20:00')
  const automation = automationWith({ createdAt: lastRun, lastRun, ...fields })
  expect(isIntervalOverdue(automation, lastRun, at('09:00'))).toBe(expected)
})
