/*
 * Implements the worksheet functions that `Calculation` looks up by name once their arguments are
 * evaluated. An argument can be a single content, a matrix or an error that hasn't been thrown
 * yet, so the choice of helper decides what an error does: `valueOf`, `numberOf` and `textOf`
 * throw it, while `valueOrError` returns a `CellError` for testing or skipping. The conditional
 * functions share `rowsMatching` and `criterion`, and the lookups share `findPosition`. Where
 * Excel's answer is in doubt, they throw `UncertainResult` instead of guessing.
 */
import { addMonths, dateParts, dateValue } from './dateValues'
import {
  CellError,
  UncertainResult,
  compare,
  roundToPrecision,
  isMatrix,
  numberOf,
  round,
  textOf,
  truthOf,
  valueOf,
  valueOrError,
  type Content,
  type Matrix,
  type Operand,
  type Value,
} from './values'

type Calculator = (...args: Operand[]) => Operand

/**
 * The most common Excel functions. Functions whose result depends on today's date, language or region are omitted on
 * purpose.
 */
export const calculators: Record<string, Calculator> = {
  SUM: (...args) => sum(numbersIn(args)),
  AVERAGE: (...args) => average(numbersIn(args)),
  MIN: (...args) => extreme(numbersIn(args), Math.min),
  MAX: (...args) => extreme(numbersIn(args), Math.max),
  // A `CellError` in a range isn't a number and is skipped, whereas SUM throws it.
  COUNT: (...args) => args.flatMap(contentsOf).filter(isNumber).length,
  // Counts everything except empty cells, including errors and empty texts.
  COUNTA: (...args) => args.flatMap(contentsOf).filter((content) => content !== undefined).length,
  // Unlike ISBLANK, this also accepts a formula that returns an empty text.
  COUNTBLANK: (range) => contentsOf(range).filter((content) => (valueOrError(content) ?? '') === '').length,
  PRODUCT: (...args) => numbersIn(args).reduce((product, value) => product * value, 1),
  MEDIAN: (...args) => median(numbersIn(args)),
  SUMPRODUCT: (...args) => sumProduct(args.map(matrixOf)),
  LARGE: (range, place) => ordered(range, place, (a, b) => b - a),
  SMALL: (range, place) => ordered(range, place, (a, b) => a - b),
  RANK: rank,
  'RANK.EQ': rank,

  ROUND: (value, digits) => round(numberOf(value), Math.trunc(numberOf(digits))),
  // `round` applies the function to the absolute value and restores the sign afterwards, so
  // `Math.ceil` leads away from zero: ROUNDUP(-2.1,0) is -3. For the same reason `Math.floor`
  // leads towards zero below.
  ROUNDUP: (value, digits) => round(numberOf(value), Math.trunc(numberOf(digits)), Math.ceil),
  ROUNDDOWN: (value, digits) => round(numberOf(value), Math.trunc(numberOf(digits)), Math.floor),
  TRUNC: (value, digits = 0) => round(numberOf(value), Math.trunc(numberOf(digits)), Math.floor),
  // Rounding first removes binary remainders: 4.35*100 is stored as 434.99999999999994, and INT
  // should give 435.
  INT: (value) => Math.floor(roundToPrecision(numberOf(value))),
  ABS: (value) => Math.abs(numberOf(value)),
  SIGN: (value) => Math.sign(numberOf(value)),
  SQRT: (value) => Math.sqrt(numberOf(value)),
  POWER: (base, exponent) => numberOf(base) ** numberOf(exponent),
  MOD: (value, by) => {
    const [number, divisor] = [numberOf(value), numberOf(by)]
    if (divisor === 0) throw new CellError('#DIV/0!')
    // The result takes the sign of the divisor, unlike JavaScript's %. For MOD(-3,2) the quotient
    // -1.5 goes down to -2, and -3 - 2 * -2 is 1.
    return roundToPrecision(number - divisor * Math.floor(roundToPrecision(number / divisor)))
  },
  PMT: payment,

  DATE: (year, month, day) => dateValue(...([year, month, day].map(numberOf) as [number, number, number])),
  YEAR: (date) => dateParts(numberOf(date)).year,
  MONTH: (date) => dateParts(numberOf(date)).month,
  DAY: (date) => dateParts(numberOf(date)).day,
  // January 31 plus one month gives February 28, since `addMonths` takes the earlier of the
  // overflowing date and the last day of the month.
  EDATE: (date, months) => addMonths(numberOf(date), Math.trunc(numberOf(months))),
  EOMONTH: (date, months) => {
    const { year, month } = dateParts(numberOf(date))
    // Day 0 of the month after the target is the last day of the target month. From January with
    // one month added, this asks for day 0 of month 3, the end of February.
    return dateValue(year, month + Math.trunc(numberOf(months)) + 1, 0)
  },

  // `map` converts every argument before the check, so an error in a later argument isn't skipped:
  // OR(TRUE,C2/E9) gives #DIV/0!.
  AND: (...args) => args.map(truthOf).every(Boolean),
  OR: (...args) => args.map(truthOf).some(Boolean),
  NOT: (value) => !truthOf(value),

  ISBLANK: (value) => valueOrError(value) === undefined,
  ISNUMBER: isNumber,
  ISTEXT: (value) => typeof valueOrError(value) === 'string',
  ISERROR: (value) => valueOrError(value) instanceof CellError,
  ISNA: (value) => {
    const content = valueOrError(value)
    return content instanceof CellError && content.message === '#N/A'
  },

  SUMIF: (range, criterion, summed = range) => sum(matching(summed, [range, criterion])),
  COUNTIF: (range, criterion) => rowsMatching([range, criterion]).length,
  AVERAGEIF: (range, criterion, averaged = range) => average(matching(averaged, [range, criterion])),
  SUMIFS: (summed, ...conditions) => sum(matching(summed, conditions)),
  COUNTIFS: (...conditions) => rowsMatching(conditions).length,
  AVERAGEIFS: (averaged, ...conditions) => average(matching(averaged, conditions)),
  MAXIFS: (range, ...conditions) => extreme(matching(range, conditions), Math.max),
  MINIFS: (range, ...conditions) => extreme(matching(range, conditions), Math.min),

  VLOOKUP: (key, table, column, isNear = true) => {
    const rows = matrixOf(table)
    const found = findPosition(
      valueOf(key),
      rows.map(([first]) => first),
      truthOf(isNear),
    )
    // Columns count from 1 in the formula and from 0 in the matrix. A match in the second row with
    // column 3 reads `rows[1][2]`.
    return cellAt(rows, found, Math.trunc(numberOf(column)) - 1)
  },
  XLOOKUP: (key, range, results, otherwise, ...more) => {
    // The further arguments change how the search works, which isn't supported.
    if (more.length > 0) throw new UncertainResult()
    try {
      return contentsOf(results)[findPosition(valueOf(key), contentsOf(range), false)]
    } catch (error) {
      // The fallback replaces errors that Excel would show, such as #N/A, but not an uncertain
      // result.
      if (otherwise === undefined || !(error instanceof CellError)) throw error
      return otherwise
    }
  },
  LOOKUP: (key, range, results = range) =>
    contentsOf(results)[findPosition(valueOf(key), contentsOf(range), true)],
  MATCH: (key, range, way = 1) => {
    // A negative type searches a descending list, which `findPosition` can't do.
    if (numberOf(way) < 0) throw new UncertainResult()
    return findPosition(valueOf(key), contentsOf(range), numberOf(way) !== 0) + 1
  },
  INDEX: (range, row, column) => {
    const rows = matrixOf(range)
    // In a range of one row, a single index selects the column: INDEX(A2:D2,3) reads C2.
    const isLine = rows.length === 1 && column === undefined
    const [first, second] = [numberOf(row), column === undefined ? 1 : numberOf(column)]
    if (first < 1 || second < 1) throw new UncertainResult() // selects a whole row or column
    return isLine ? cellAt(rows, 0, first - 1) : cellAt(rows, first - 1, second - 1)
  },

  CONCATENATE: (...args) => args.map(textOf).join(''),
  CONCAT: (...args) => args.flatMap(contentsOf).map(textOf).join(''),
  TEXT: formatted,
  LEN: (text) => textOf(text).length,
  LEFT: (text, length = 1) => textOf(text).slice(0, numberOf(length)),
  // The check for 0 is needed because `slice(-0)` would return the whole text.
  RIGHT: (text, length = 1) => (numberOf(length) > 0 ? textOf(text).slice(-numberOf(length)) : ''),
  // Cutting twice keeps start and length separate: for "abcde", 2 and 3, the first cut leaves
  // "bcde" and the second "bcd".
  MID: (text, start, length) =>
    textOf(text)
      .slice(numberOf(start) - 1)
      .slice(0, numberOf(length)),
  TRIM: (text) => textOf(text).trim().replace(/ +/g, ' '),
}

const contentsOf = (operand: Operand): Content[] => (isMatrix(operand) ? operand.flat() : [operand])
const matrixOf = (operand: Operand): Matrix => (isMatrix(operand) ? operand : [[operand]])

function isNumber(operand: Operand): boolean {
  return typeof valueOrError(operand) === 'number'
}

/** Returns the numbers of all arguments. Texts in ranges are ignored; texts given directly are converted. */
function numbersIn(args: Operand[]): number[] {
  // A reference to a single cell is a matrix as well, so text in it is ignored like in longer
  // ranges. `valueOf` still throws the errors found in a range.
  return args.flatMap((arg) =>
    isMatrix(arg)
      ? arg
          .flat()
          .map(valueOf)
          .filter((value) => typeof value === 'number')
      : [numberOf(arg)],
  )
}

const sum = (numbers: number[]) => roundToPrecision(numbers.reduce((total, value) => total + value, 0))

function average(numbers: number[]): number {
  if (numbers.length === 0) throw new CellError('#DIV/0!')
  return sum(numbers) / numbers.length
}

/**
 * Without any numbers the result is 0, not an infinite value or an error.
 */
const extreme = (numbers: number[], choose: (a: number, b: number) => number) =>
  numbers.length > 0 ? numbers.reduce((a, b) => choose(a, b)) : 0

function median(numbers: number[]): number {
  if (numbers.length === 0) throw new CellError('#NUM!')
  const sorted = numbers.toSorted((a, b) => a - b)
  // With an even count this falls between two positions: four numbers give 1.5, so those at 1 and
  // 2 are averaged. With an odd count both indexes are the same.
  const middle = (sorted.length - 1) / 2
  return (sorted[Math.floor(middle)]! + sorted[Math.ceil(middle)]!) / 2
}

function sumProduct(factors: Matrix[]): number {
  const [first] = factors
  // Compares the number of rows and the length of the first row, so that `numberAt` finds a cell
  // for each position.
  const isAlike = ({ length, 0: row }: Matrix) =>
    length === first!.length && row?.length === first![0]?.length
  if (!factors.every(isAlike)) throw new CellError('#VALUE!')
  // Texts, booleans and empty cells count as 0. The empty D4 thus adds nothing to
  // SUMPRODUCT(C2:C4,D2:D4), which is 892.5 + 496.04 = 1388.54. A condition has to be multiplied
  // within the formula to become a number.
  const numberAt = (factor: Matrix, row: number, column: number) => {
    const value = valueOf(factor[row]![column])
    return typeof value === 'number' ? value : 0
  }
  const products = first!.flatMap((cells, row) =>
    cells.map((_, column) => factors.reduce((product, factor) => product * numberAt(factor, row, column), 1)),
  )
  return sum(products)
}

/** Matches the usual formats of dates, such as "yyyy-mm" and "m月". */
const dateFormat = /^(?:yyyy(?!y)|mm?(?!m)|dd?(?!d)|[-/.年月日])+$/

/** Formats a number or date; other text stays as it is. Only the most common formats are supported. */
function formatted(value: Operand, format: Operand): string {
  const code = textOf(format)
  // "#,##0.00" gives the decimals "00" and an empty `percent`. If the format doesn't match,
  // `percent` is undefined, and the next check relies on this difference.
  const [, thousands, decimals = '', percent] = /^(#,##)?0(?:\.(0+))?(%?)$/.exec(code) ?? []
  const isDate = dateFormat.test(code)
  if (percent === undefined && !isDate) throw new UncertainResult()
  const text = valueOf(value)
  // Text with digits goes on to `numberOf`, which converts plain numbers and gives up on the rest.
  if (typeof text === 'string' && !/\d/.test(text)) return text
  if (isDate) {
    const { year, month, day } = dateParts(numberOf(value))
    const parts: Record<string, number> = { y: year, m: month, d: day }
    // The number of letters is the minimum width: for January "mm" gives 01 and "m" gives 1.
    return code.replace(/y+|m+|d+/g, (part) => String(parts[part.charAt(0)]).padStart(part.length, '0'))
  }
  // Rounded in decimal first, so that `toLocaleString` has no half left to decide on the binary
  // value.
  const number = round(numberOf(value) * (percent ? 100 : 1), decimals.length)
  const digits = { minimumFractionDigits: decimals.length, maximumFractionDigits: decimals.length }
  return number.toLocaleString('en-US', { ...digits, useGrouping: Boolean(thousands) }) + percent
}

function ordered(range: Operand, place: Operand, order: (a: number, b: number) => number): number {
  // `matrixOf` makes a single value count as a range. A place of 0 or beyond the last number finds
  // nothing and leads to #NUM!.
  const found = numbersIn([matrixOf(range)]).toSorted(order)[numberOf(place) - 1]
  if (found === undefined) throw new CellError('#NUM!')
  return found
}

function rank(value: Operand, range: Operand, isAscending: Operand = 0): number {
  const [number, numbers] = [numberOf(value), numbersIn([matrixOf(range)])]
  if (!numbers.includes(number)) throw new CellError('#N/A')
  // Equal numbers share a rank and the next one is skipped: in 10, 8, 8, 5 both eights are 2 and
  // the five is 4.
  return numbers.filter((other) => (truthOf(isAscending) ? other < number : other > number)).length + 1
}

/** Calculates the payment for a loan in each period. */
function payment(
  rate: Operand,
  periods: Operand,
  loan: Operand,
  left: Operand = 0,
  isEarly: Operand = 0,
): number {
  const [share, count, begin, end] = [rate, periods, loan, left].map(numberOf) as [
    number,
    number,
    number,
    number,
  ]
  if (count === 0) throw new CellError('#NUM!')
  // Without interest `growth` would be 1 and the formula below would divide by 0. PMT(0,10,1000)
  // is -(1000 + 0) / 10 = -100.
  if (share === 0) return -(begin + end) / count
  const growth = (1 + share) ** count
  // The payment has the opposite sign of the loan. A loan of 1000 for one period at 0.1 grows to
  // 1100 and gives about -1100, or about -1000 if paid at the start of the period.
  return (-share * (begin * growth + end)) / (growth - 1) / (truthOf(isEarly) ? 1 + share : 1)
}

/** Returns the numbers of a range at the positions where all conditions hold. */
function matching(range: Operand, conditions: Operand[]): number[] {
  const values = contentsOf(range)
  // Positions in the condition ranges are used as indexes in this range, so the lengths must
  // agree. They can differ for whole columns on two sheets, because each is cut to the rows of its
  // sheet.
  if (values.length !== contentsOf(conditions[0]).length) throw new UncertainResult()
  return rowsMatching(conditions).flatMap((place) => {
    const value = valueOf(values[place])
    // Matching cells without a number are dropped, so they don't count in the divisor of an
    // average either.
    return typeof value === 'number' ? [value] : []
  })
}

/** Returns the positions where all conditions hold. Conditions come in pairs: a range and its criterion. */
function rowsMatching(conditions: Operand[]): number[] {
  const pairs = Array.from({ length: conditions.length / 2 }, (_, pair) => ({
    values: contentsOf(conditions[2 * pair]),
    fits: criterion(valueOf(conditions[2 * pair + 1])),
  }))
  const places = [...pairs[0]!.values.keys()]
  // A `CellError` in a condition range is passed to the criterion as a value, so it doesn't make
  // the whole function fail.
  return places.filter((place) => pairs.every(({ values, fits }) => fits(valueOrError(values[place]))))
}

function criterion(wanted: Value): (value: Value | CellError) => boolean {
  // Splits ">7000" into the operator ">" and the operand "7000". A criterion without an operator
  // means equality, and an empty cell as criterion means 0.
  const [, operator = '', operand = ''] = /^(<=|>=|<>|=|<|>)?(.*)$/s.exec(String(wanted ?? 0)) ?? []
  if (typeof wanted === 'boolean' || /[*?~]/.test(operand) || (operator && !operand))
    throw new UncertainResult()
  // Fits empty cells as well as empty texts, so COUNTIF(D2:D4,"") counts D4.
  if (!operand) return (value) => (value ?? '') === ''
  const number = operand.trim() !== '' && Number.isFinite(Number(operand)) ? Number(operand) : undefined
  if (number === undefined && /^\d|%$/.test(operand)) throw new UncertainResult() // could be a date
  const isLike = (value: Value | CellError): value is string | number => {
    // Whether Excel treats such text as a number is uncertain, so it is neither matched nor passed
    // over.
    if (number !== undefined && typeof value === 'string' && /^\s*\d/.test(value)) throw new UncertainResult()
    return typeof value === (number === undefined ? 'string' : 'number')
  }
  const difference = (value: Value) => compare(value, number ?? operand)
  switch (operator) {
    case '<>':
      // Values of another type differ from the operand, so empty cells and errors fit as well.
      return (value) => !isLike(value) || difference(value) !== 0
    case '<':
      return (value) => isLike(value) && difference(value) < 0
    case '>':
      return (value) => isLike(value) && difference(value) > 0
    case '<=':
      return (value) => isLike(value) && difference(value) <= 0
    case '>=':
      return (value) => isLike(value) && difference(value) >= 0
    default:
      return (value) => isLike(value) && difference(value) === 0
  }
}

/**
 * Returns the position of a value in a list. With `isNear`, finds the nearest smaller value, which needs a sorted
 * list.
 */
function findPosition(key: Value, list: Content[], isNear: boolean): number {
  // Texts with wildcard characters would need pattern matching, and an empty key has no clear
  // neighbour in a sorted list.
  const isUncertain = typeof key === 'string' ? /[*?~]/.test(key) : isNear && key === undefined
  if (isUncertain) throw new UncertainResult()
  const isLike = (value: Value | CellError): value is Value => typeof value === typeof (key ?? 0)
  const alike = isNear ? list.map(valueOrError).filter(isLike) : []
  // Only values of the key's type have to be in order, so a text header above sorted numbers does
  // no harm.
  if (alike.some((value, index) => index > 0 && compare(alike[index - 1], value) > 0))
    throw new UncertainResult()
  const difference = (content: Content) => {
    const value = valueOrError(content)
    return isLike(value) ? compare(value, key) : undefined
  }
  // Both searches skip contents of another type. The near one takes the last value not above the
  // key, so with 10, 20, 20, 30 the key 25 gives position 2.
  const found = isNear
    ? list.findLastIndex((content) => (difference(content) ?? 1) <= 0)
    : list.findIndex((content) => difference(content) === 0)
  if (found < 0) throw new CellError('#N/A')
  return found
}

function cellAt(rows: Matrix, row: number, column: number): Content {
  // Stops an index outside the range from being mistaken for an empty cell.
  if (row >= rows.length || column < 0 || column >= rows[0]!.length) throw new CellError('#REF!')
  return rows[row]![column]
}
