/** Without the picture in front that the agent's own lines have. */
export const plain = (text: string): string =>
  text.replace(/^(?:\p{Extended_Pictographic}|\p{Emoji_Modifier}|[\u{FE0F}\u{200D}])+\s*/u, '').trim()

export function spanText(ms: number): string {
  const seconds = Math.round(ms / 1000)
  if (seconds < 60) return `${Math.max(1, seconds)} 秒`
  return seconds < 3600
    ? `${Math.floor(seconds / 60)} 分 ${seconds % 60} 秒`
    : `${Math.floor(seconds / 3600)} 小时 ${Math.floor((seconds % 3600) / 60)} 分`
}

export function countText(count: number): string {
  return count < 1000
    ? String(count)
    : `${(count / 1000).toFixed(count < 10_000 ? 1 : 0).replace(/\.0$/, '')}k`
}
