const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/** Made when it is first needed, since that takes long, and once, since there may be thousands of rows. */
let date: Intl.DateTimeFormat | undefined

/** How long ago something was, and after a week its date. */
export function formatRelativeTime(time: number, now: number, blank = ''): string {
  if (now - time < 7 * DAY) return timeAgo(now - time, blank)
  date ??= new Intl.DateTimeFormat('zh-CN', { month: 'short', day: 'numeric' })
  return date.format(time)
}

/** The same for a folder, which has no date. */
export const formatWorkspaceGroupTime = (time: number, now: number): string => timeAgo(now - time)

/** `blank` stands between the number and its unit. */
export function timeAgo(ms: number, blank = ' '): string {
  if (ms < MINUTE) return '刚刚'
  if (ms < HOUR) return `${Math.floor(ms / MINUTE)}${blank}分钟前`
  if (ms < DAY) return `${Math.floor(ms / HOUR)}${blank}小时前`
  return `${Math.floor(ms / DAY)}${blank}天前`
}
