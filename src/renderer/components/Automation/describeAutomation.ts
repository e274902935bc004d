/*
 * Turns an automation's schedule and state into the short texts that the user reads.
 * describeSchedule tells how often it runs, describeNextRun what happens next, and
 * describeMissedRun and describeLastRun look back. Times of upcoming runs come from computeNextRun
 * and are worded by formatNextRun, and the functions keep no state of their own.
 */
import { localTime, type Automation } from '../../stores/automations/automation'
import { computeNextRun } from '../../stores/automations/computeNextRun'
import { timeAgo } from '../controls/times/relativeTime'

const MINUTE = 60_000
const UNIT_WORDS = { minutes: '分钟', hours: '小时', days: '天' }
/** Starts with Sunday. */
export const WEEKDAYS = ['日', '一', '二', '三', '四', '五', '六']

/**
 * Only the fields that make up a schedule, so that form values and automations not yet created can
 * be described as well.
 */
type Schedule = Pick<
  Automation,
  'frequencyType' | 'onceDateTime' | 'dailyTime' | 'selectedDays' | 'intervalNum' | 'intervalUnit'
>

export function describeSchedule(automation: Schedule): string {
  // The defaults cover fields that an automation doesn't have, since it only carries those of its
  // own frequency.
  const { frequencyType, onceDateTime = '', dailyTime = '09:00', selectedDays = [] } = automation
  if (frequencyType === 'once') return `单次 · ${onceDateTime.replace('T', ' ')}`
  const { intervalNum = 30, intervalUnit = 'minutes' } = automation
  const unit = UNIT_WORDS[intervalUnit] ?? UNIT_WORDS.minutes
  const frequency = frequencyType === 'daily' ? `每天 ${dailyTime}` : `每 ${intervalNum} ${unit}`
  // No selected days means no restriction, the same as all seven.
  const isEveryDay = selectedDays.length === 0 || selectedDays.length === WEEKDAYS.length
  return isEveryDay ? frequency : `${frequency} · 仅周${selectedDays.map((day) => WEEKDAYS[day]).join('、')}`
}

/**
 * The first matching state wins, so the order matters. A run in progress comes before the status,
 * so a paused automation that is running isn't described as idle. The next time is computed only
 * when no state explains more.
 */
export function describeNextRun(automation: Automation, now: number): string {
  const { status, lastRunStatus, frequencyType, lastRun = 0, onceDateTime = '' } = automation
  if (lastRunStatus === 'running') return '正在执行'
  if (status === 'cancelled') return '已取消 · 不会运行'
  if (status === 'failed') return '上次执行失败 · 调度已停止'
  if (status === 'paused') return '调度已关闭 · 不会自动运行'
  if (automation.waitsSince !== undefined) return '已到时间，等其他任务结束后运行'
  if (lastRunStatus === 'waiting') return '在对话里等你回答'
  // The run counts as done only if it happened at or after the planned time. An earlier run, such
  // as one at 19:59 for a plan at 22:00, leaves the planned one ahead.
  if (frequencyType === 'once' && lastRun >= new Date(onceDateTime).getTime())
    return lastRunStatus === 'failed' || lastRunStatus === 'cancelled'
      ? '上次执行没有完成 · 可以再运行一次'
      : '✓ 已完成'
  const next = computeNextRun(automation, now)
  // Null means that no run is left. A one-time automation has passed its time, while a repeating
  // one has run out of its date range.
  if (next === null) return frequencyType === 'once' ? '时间已经过去 · 可以运行一次' : '已过生效日期区间'
  return `→ 下次自动运行: ${formatNextRun(next, now)}`
}

const MISSED_REASONS = {
  closed: '当时程序没有开着',
  signedOut: '当时没有登录',
  busy: '当时在等别的自动化做完，没有轮到它',
}

/** Describes a missed run; undefined if there is none. Earlier versions also noted missed intervals. */
export function describeMissedRun({
  missedAt,
  missedBecause,
  frequencyType,
}: Automation): string | undefined {
  // Missed times are reported for daily automations only, even if another kind has one stored.
  if (missedAt === undefined || frequencyType !== 'daily') return undefined
  // Without a stored reason, the text names both usual causes instead of picking one.
  const reason = missedBecause ? MISSED_REASONS[missedBecause] : '当时程序没有开着，或没有登录'
  return `错过了 ${formatTime(missedAt)} 的运行：${reason}`
}

/**
 * Minutes and hours are rounded down, so 119 minutes are shown as 1 hour. From 24 hours on, the
 * text names the day and time instead.
 */
export function formatNextRun(time: number | null, now: number = Date.now()): string {
  if (time === null) return '—'
  const minutes = Math.floor((time - now) / MINUTE)
  const hours = Math.floor(minutes / 60)
  if (time <= now) return '即将运行'
  if (minutes < 60) return `${minutes} 分钟后`
  if (hours < 24) return `${hours} 小时后`
  // The weekday alone would also match a run eight days away, hence the limit of 48 hours. The
  // modulo takes Saturday, 6, on to Sunday, 0.
  const isTomorrow = new Date(time).getDay() === (new Date(now).getDay() + 1) % 7 && hours < 48
  // The pattern has no global flag, so it replaces only the date: "12/26 21:00" keeps its time
  // after the word for tomorrow.
  return isTomorrow ? formatTime(time).replace(/\S+/, '明天') : formatTime(time)
}

/** Formats a time as "12/25 09:00". */
export const formatTime = (time: number): string =>
  localTime(time).slice(5, 16).replace('-', '/').replace('T', ' ')

/**
 * A missing lastRun, or 0, counts as never having run.
 */
export const describeLastRun = ({ lastRun }: Automation, now: number): string =>
  lastRun ? timeAgo(now - lastRun) : '从未运行'
