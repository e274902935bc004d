const millisecondsPerDay = 86_400_000
const start = Date.UTC(1899, 11, 30)

/** Returns the number as which Excel stores a date. Months and days may be out of range, as in Excel's DATE. */
export const dateValue = (year: number, month: number, day: number): number =>
  (Date.UTC(year, month - 1, day) - start) / millisecondsPerDay

export function dateParts(value: number): { year: number; month: number; day: number } {
  if (value < 1) return { year: 1900, month: 1, day: 0 } // an empty cell
  const date = new Date(start + Math.floor(value) * millisecondsPerDay)
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate() }
}

/** Returns a date in the form 2026-01-05. */
export function dateText(value: number): string {
  const { year, month, day } = dateParts(value)
  return [year, month, day].map((part) => String(part).padStart(2, '0')).join('-')
}

/** Returns a date some months later, or the last day of that month if it is shorter. */
export function addMonths(value: number, months: number): number {
  const { year, month, day } = dateParts(value)
  return Math.min(dateValue(year, month + months, day), dateValue(year, month + months + 1, 0))
}
