const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/** Created on first use and then reused, because creating it is slow and there may be thousands of rows. */
let date: Intl.DateTimeFormat | undefined

/** Formats how long ago a time was, or its date after a week. */
export function formatRelativeTime(time: number, now: number, blank = ''): string {
  if (now - time < 7 * DAY) return timeAgo(now - time, blank)
  date ??= new Intl.DateTimeFormat('zh-CN', { month: 'short', day: 'numeric' })
  return date.format(time)
}

/** Formats how long ago a folder was used, always without a date. */
export const formatWorkspaceGroupTime = (time: number, now: number): string => timeAgo(now - time)

/** Formats a duration. `blank` separates the number from its unit. */
export function timeAgo(ms: number, blank = ' '): string {
  if (ms < MINUTE) return '刚刚'
  if (ms < HOUR) return `${Math.floor(ms / MINUTE)}${blank}分钟前`
  if (ms < DAY) return `${Math.floor(ms / HOUR)}${blank}小时前`
  return `${Math.floor(ms / DAY)}${blank}天前`
}
