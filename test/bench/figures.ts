export function median(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b)
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN
}

/** Prints a measured value. Returns whether it is within its limit. */
export function report(what: string, value: number, bound: number, unit: string): boolean {
  const isWithin = value <= bound
  console.log(`${isWithin ? '✓' : '✗'} ${what}: ${value.toFixed(2)} ${unit}（上限 ${bound} ${unit}）`)
  return isWithin
}
