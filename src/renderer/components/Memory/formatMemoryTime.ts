/** "2024-03-05 09:07" in local time; nothing for what is no time. */
export function formatMemoryTime(time: string | number | undefined): string {
  const date = new Date(time ?? NaN)
  if (Number.isNaN(date.getTime())) return ''
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  return `${day} ${two(date.getHours())}:${two(date.getMinutes())}`
}
