/**
 * Writes a duration in at most two units, rounded down: 3,660,000 ms are 61 minutes, written as "1
 * 小时 01 分".
 */
export function formatDuration(ms: number): string {
  const seconds = Math.floor(ms / 1000)
  const minutes = Math.floor(seconds / 60)
  if (seconds < 1) return '不足 1 秒'
  if (minutes < 1) return `${seconds} 秒`
  return minutes < 60
    ? `${minutes} 分 ${twoDigits(seconds % 60)} 秒`
    : `${Math.floor(minutes / 60)} 小时 ${twoDigits(minutes % 60)} 分`
}

const twoDigits = (count: number) => String(count).padStart(2, '0')
