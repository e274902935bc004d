/** The value of a cell or of a part of a formula. An empty cell is undefined. */
export type Value = number | string | boolean | undefined
/** A value, or the reason why there is none. The error is only thrown when the value is used. */
export type Content = Value | Error
/** The contents of a range by row. */
export type Matrix = Content[][]
export type Operand = Content | Matrix

/** An error that Excel shows in the cell, such as "#DIV/0!". */
export class CellError extends Error {}

/** Thrown if the result that Excel would show can't be determined reliably. */
export class UncertainResult extends Error {}

export const isMatrix = (operand: Operand): operand is Matrix => Array.isArray(operand)

/** Returns the value of an operand that is a single cell or value. Throws if it is an error. */
export function valueOf(operand: Operand): Value {
  const content = valueOrError(operand)
  if (content instanceof CellError) throw content
  return content
}

/** Returns the value of a single cell or value, or the error that Excel shows there. */
export function valueOrError(operand: Operand): Value | CellError {
  if (isMatrix(operand) && (operand.length !== 1 || operand[0]!.length !== 1)) throw new UncertainResult()
  const content = isMatrix(operand) ? operand[0]![0] : operand
  if (content instanceof Error && !(content instanceof CellError)) throw content
  return content
}

export function numberOf(operand: Operand): number {
  const value = valueOf(operand) ?? 0
  if (typeof value !== 'string') return Number(value)
  if (/^\s*-?\d+(?:\.\d+)?\s*$/.test(value)) return Number(value)
  if (/\d/.test(value)) throw new UncertainResult() // Excel could read it as a date or amount
  throw new CellError('#VALUE!')
}

export function textOf(operand: Operand): string {
  const value = valueOf(operand) ?? ''
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE'
  if (typeof value === 'number' && Math.abs(value) >= 1e11) throw new UncertainResult()
  return typeof value === 'number' ? String(roundToPrecision(value)) : value
}

export function truthOf(operand: Operand): boolean {
  const value = valueOf(operand)
  if (typeof value === 'string') throw new UncertainResult()
  return Boolean(value)
}

/** Rounds to 15 significant digits as Excel does, so that 0.1 + 0.2 is 0.3. */
export const roundToPrecision = (value: number) => Number(value.toPrecision(15))

/** Compares two values in Excel's sort order: numbers, then texts, then booleans. */
export function compare(a: Value, b: Value): number {
  const [left, right] = [a ?? emptyLike(b), b ?? emptyLike(a)]
  const [one, other] = [rankOf(left), rankOf(right)]
  if (one !== other) return one - other
  if (typeof left === 'string') return compareTexts(left.toLowerCase(), String(right).toLowerCase())
  return roundToPrecision(Number(left)) - roundToPrecision(Number(right))
}

function compareTexts(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}

const emptyLike = (other: Value) => (typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0)
const rankOf = (value: Value) => ['number', 'string', 'boolean'].indexOf(typeof value)

/** Rounds half up in decimal, regardless of how the number is stored in binary. */
export function round(value: number, digits = 0, way: (value: number) => number = Math.round): number {
  const factor = 10 ** digits
  return roundToPrecision((Math.sign(value) * way(roundToPrecision(Math.abs(value) * factor))) / factor)
}
