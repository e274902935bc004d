/** Formats a time as "2024-03-05 09:07" in local time; "" if it is invalid. */
export function formatMemoryTime(time: string | number | undefined): string {
  const date = new Date(time ?? NaN)
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString('sv').slice(0, 16)
}
