/**
 * A number as 12,345.67, with up to two decimals unless told how many. `toLocaleString` would load the browser's
 * language data first, which holds up a frame at the end of an answer.
 */
export function formatNumber(value: number, decimals?: number): string {
  const text = decimals === undefined ? String(Number(value.toFixed(2))) : value.toFixed(decimals)
  const [whole = '', fraction] = text.split('.')
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, ',')
  return fraction === undefined ? grouped : `${grouped}.${fraction}`
}
