const money = /[¥$€£]|元|RMB|CNY|USD|EUR|GBP|HKD|JPY/
export const isMoney = (format: string) => money.test(format)

/** The digits of a format, without those in quotes and those that show thousands or millions as one. */
const digits = /"[^"]*"|\\.|([#0?,]*[0#?])(?:\.([0#?]+))?(?![,0#?.])/g

/** How many decimals a format shows; undefined when it shows no plain number. */
export function decimalsIn(format: string): number | undefined {
  if (/[ymdhs@E]|General/i.test(format.replace(/"[^"]*"|\[[^\]]*\]/g, ''))) return undefined
  const found = Array.from(format.split(';')[0]!.matchAll(digits)).find(([, whole]) => whole)
  return found && (found[2]?.length ?? 0)
}

export function withDecimals(format: string, count: number): string {
  const places = count > 0 ? `.${'0'.repeat(count)}` : ''
  return format.replace(digits, (part, whole?: string) => (whole ? `${whole}${places}` : part))
}
