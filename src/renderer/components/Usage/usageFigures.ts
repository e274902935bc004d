/**
 * Counts the requests since local midnight, with their tokens and 24 hourly counts.
 */
interface Request {
  ts: number
  tokens: number
}

export function usageOfToday(records: Request[], now: number) {
  // setHours returns the changed time in milliseconds, comparable with ts.
  const midnight = new Date(now).setHours(0, 0, 0, 0)
  const todays = records.filter(({ ts }) => ts >= midnight)
  const hourly = Array.from({ length: 24 }, () => 0)
  for (const { ts } of todays) hourly[new Date(ts).getHours()]!++
  return { requests: todays.length, tokens: todays.reduce((sum, { tokens }) => sum + tokens, 0), hourly }
}
