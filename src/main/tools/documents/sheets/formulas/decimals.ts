const money = /[¥$€£]|元|RMB|CNY|USD|EUR|GBP|HKD|JPY/
export const isMoney = (format: string) => money.test(format)

/**
 * Matches the digits in a number format, but not quoted text or formats that scale numbers to thousands or millions.
 */
const digits = /"[^"]*"|\\.|([#0?,]*[0#?])(?:\.([0#?]+))?(?![,0#?.])/g

/** Returns how many decimals a format shows, or undefined if it isn't a plain number format. */
export function decimalsIn(format: string): number | undefined {
  if (/[ymdhs@E]|General/i.test(format.replace(/"[^"]*"|\[[^\]]*\]/g, ''))) return undefined
  const found = Array.from(format.split(';')[0]!.matchAll(digits)).find(([, whole]) => whole)
  return found && (found[2]?.length ?? 0)
}

export function withDecimals(format: string, count: number): string {
  const places = count > 0 ? `.${'0'.repeat(count)}` : ''
  return format.replace(digits, (part, whole?: string) => (whole ? `${whole}${places}` : part))
}
