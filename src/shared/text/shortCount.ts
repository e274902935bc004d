/** Shortens a number: 1500 becomes "1.5k". */
export function shortCount(count: number, thousands: 'k' | 'K' = 'k'): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`
  return count >= 1000 ? `${(count / 1000).toFixed(1)}${thousands}` : String(count)
}
