/**
 * Formats a number as 12,345.67, with up to two decimals, or exactly as many as requested. Unlike `toLocaleString`, it
 * doesn't load the browser's language data, which would delay a frame at the end of an answer.
 */
export function formatNumber(value: number, decimals?: number): string {
  const text = decimals === undefined ? String(Number(value.toFixed(2))) : value.toFixed(decimals)
  const [whole = '', fraction] = text.split('.')
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, ',')
  return fraction === undefined ? grouped : `${grouped}.${fraction}`
}
