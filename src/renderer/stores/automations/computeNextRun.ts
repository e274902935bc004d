import type { Automation } from './automation'

const INTERVAL_UNIT_MS = { minutes: 60_000, hours: 3_600_000, days: 86_400_000 }
const DAYS_AHEAD = 14
const DAYS_BACK_MS = 14 * INTERVAL_UNIT_MS.days

/** Returns the next run at or after `reference`; null if there is none. Overdue runs are due immediately. */
export function computeNextRun(automation: Automation, reference: number = Date.now()): number | null {
  const { status, dateRange, frequencyType } = automation
  if (status !== 'active') return null
  const from = timeOf(dateRange?.from, '00:00:00') ?? -Infinity
  const to = timeOf(dateRange?.to, '23:59:59') ?? Infinity
  const earliest = Math.max(reference, from)
  let next: number | undefined
  if (frequencyType === 'once') next = nextOnce(automation)
  else if (frequencyType === 'daily') next = nextDaily(automation, earliest)
  else next = nextInterval(automation, earliest, from)
  return next === undefined || next > to ? null : Math.max(next, earliest)
}

/**
 * Returns the latest time of day between `since` and `now` at which the automation should have run. Others can't be
 * missed: an overdue interval or one-time run starts as soon as the program is open.
 */
export function lastMissedRun(automation: Automation, since: number, now: number): number | undefined {
  if (automation.frequencyType !== 'daily') return undefined
  let missed: number | undefined
  let next = computeNextRun(automation, since + 1)
  while (next !== null && next < now) {
    missed = next
    next = computeNextRun(automation, Math.max(next + 1, now - DAYS_BACK_MS))
  }
  return missed
}

/**
 * Returns whether an interval has ended between `since` and `now`. Without a run now, a long one could always end while
 * the program is closed.
 */
export function isIntervalOverdue(automation: Automation, since: number, now: number): boolean {
  const { frequencyType, dateRange, selectedDays } = automation
  if (frequencyType !== 'interval') return false
  const next = computeNextRun(automation, since + 1)
  const isOver = now > (timeOf(dateRange?.to, '23:59:59') ?? Infinity)
  return next !== null && next < now && !isOver && isOnDay(new Date(now), selectedDays)
}

function nextOnce({ onceDateTime, lastRun = 0, activeSince = 0 }: Automation): number | undefined {
  const time = timeOf(onceDateTime)
  return time !== undefined && Math.max(lastRun, activeSince) < time ? time : undefined
}

function nextDaily({ dailyTime = '09:00', selectedDays }: Automation, earliest: number) {
  const [hour = 0, minute = 0] = dailyTime.split(':').map(Number)
  const first = new Date(earliest)
  for (let ahead = 0; ahead < DAYS_AHEAD; ahead++) {
    const time = new Date(first.getFullYear(), first.getMonth(), first.getDate() + ahead, hour, minute)
    if (time.getTime() >= earliest && isOnDay(time, selectedDays)) return time.getTime()
  }
  return undefined
}

/**
 * Returns the next run of an interval. It is counted from the last run, or from the creation; a date range
 * that starts later begins with a run. If the last run lies in the future, the clock has been set back.
 */
function nextInterval(automation: Automation, earliest: number, from: number): number | undefined {
  const { intervalNum, intervalUnit = 'minutes', createdAt, lastRun = createdAt, selectedDays } = automation
  const step = (intervalNum || 30) * (INTERVAL_UNIT_MS[intervalUnit] ?? INTERVAL_UNIT_MS.minutes)
  const first = lastRun < from ? from : lastRun + step
  for (let day = 0, start = earliest; day < DAYS_AHEAD; day++) {
    const steps = Math.ceil((start - first) / step)
    const time = new Date(first + (steps < -1 ? steps : Math.max(0, steps)) * step)
    if (isOnDay(time, selectedDays)) return time.getTime()
    start = new Date(time.getFullYear(), time.getMonth(), time.getDate() + 1).getTime()
  }
  return undefined
}

const isOnDay = (time: Date, days: number[] = []) => days.length === 0 || days.includes(time.getDay())

/** Returns the time of a local date. `timeOfDay` is added if the date has none. */
function timeOf(date: string | undefined, timeOfDay = ''): number | undefined {
  if (!date) return undefined
  return new Date(date.includes('T') ? date : `${date}T${timeOfDay}`).getTime() || undefined
}
