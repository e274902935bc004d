/**
 * Shortens durations and counts for display: 400 ms gives 1 秒 because of the minimum, 3725 s gives
 * 1 小时 2 分, and 2000 gives 2k.
 */
export function formatDuration(ms: number): string {
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return `${Math.max(1, seconds)} 秒`
  return seconds < 3600
    ? `${Math.floor(seconds / 60)} 分 ${seconds % 60} 秒`
    : `${Math.floor(seconds / 3600)} 小时 ${Math.floor((seconds % 3600) / 60)} 分`
}

export function formatCount(count: number): string {
  return count < 1000
    ? String(count)
    : `${(count / 1000).toFixed(count < 10_000 ? 1 : 0).replace(/\.0$/, '')}k`
}
