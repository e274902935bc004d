/** What a cell or a part of a formula is worth; an empty cell has no value. */
export type Value = number | string | boolean | undefined
/** A range by rows. */
export type Matrix = Value[][]
export type Operand = Value | Matrix

/** An error that Excel shows in the cell, such as "#DIV/0!". */
export class CellError extends Error {}

/** Thrown where Excel's own result can't be told for certain. */
export class Uncertain extends Error {}

export const isMatrix = (operand: Operand): operand is Matrix => Array.isArray(operand)

/** The one value of an operand. */
export function valueOf(operand: Operand): Value {
  if (!isMatrix(operand)) return operand
  if (operand.length !== 1 || operand[0]!.length !== 1) throw new Uncertain()
  return operand[0]![0]
}

export function numberOf(operand: Operand): number {
  const value = valueOf(operand) ?? 0
  if (typeof value !== 'string') return Number(value)
  if (/^\s*-?\d+(?:\.\d+)?\s*$/.test(value)) return Number(value)
  if (/\d/.test(value)) throw new Uncertain() // Excel also reads dates and amounts
  throw new CellError('#VALUE!')
}

export function textOf(operand: Operand): string {
  const value = valueOf(operand) ?? ''
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE'
  if (typeof value === 'number' && Math.abs(value) >= 1e11) throw new Uncertain()
  return typeof value === 'number' ? String(exact(value)) : value
}

export function truthOf(operand: Operand): boolean {
  const value = valueOf(operand)
  if (typeof value === 'string') throw new Uncertain()
  return Boolean(value)
}

/** Numbers have 15 digits in a workbook: 0.1 + 0.2 is 0.3 there. */
export const exact = (value: number) => Number(value.toPrecision(15))

/** Numbers stand before texts, and texts before truth values. */
export function compare(a: Value, b: Value): number {
  const [left, right] = [a ?? emptyLike(b), b ?? emptyLike(a)]
  const [one, other] = [rankOf(left), rankOf(right)]
  if (one !== other) return one - other
  if (typeof left === 'string') return compareTexts(left.toLowerCase(), String(right).toLowerCase())
  return exact(Number(left)) - exact(Number(right))
}

function compareTexts(a: string, b: string): number {
  if (a === b) return 0
  return a < b ? -1 : 1
}

const emptyLike = (other: Value) => (typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0)
const rankOf = (value: Value) => ['number', 'string', 'boolean'].indexOf(typeof value)

/** Rounds as people do: half a cent goes up, whichever way the number is stored. */
export function round(value: number, digits = 0, way: (value: number) => number = Math.round): number {
  const factor = 10 ** digits
  return exact((Math.sign(value) * way(exact(Math.abs(value) * factor))) / factor)
}
