/*
 * Evaluates the formulas of a workbook, following references from cell to cell on demand.
 * `resultOf` asks `contentOf`, which calculates a formula when it is first needed and keeps the
 * outcome. `calculate` parses the text and `evaluate` walks the expression; reading a range leads
 * back to `contentOf` for the cells in it. Within a formula failures are mostly thrown, between
 * cells they are passed on as stored errors. Because results are kept, an instance doesn't notice
 * later changes to its cells.
 */
import { calculators } from './calculators'
import { parseFormula, type Expression } from './parseFormula'
import {
  CellError,
  UncertainResult,
  compare,
  roundToPrecision,
  isMatrix,
  numberOf,
  textOf,
  truthOf,
  valueOf,
  type Content,
  type Matrix,
  type Operand,
  type Value,
} from './values'

/**
 * The maximum number of cells read, because running sums over thousands of rows read the same cells repeatedly.
 * Formulas beyond the limit are calculated by Excel when the file is opened.
 */
const defaultMaxReads = 300_000

/** Matches the functions that calculate with each value of a range separately. */
const takesSingleValues = /^(?:ROUND|ROUNDUP|ROUNDDOWN|INT|ABS|YEAR|MONTH|DAY|LEN|LEFT|RIGHT|MID|TEXT)$/

/** A cell with either a formula or a value. */
export interface Cell {
  value?: Value
  formula?: string
}

/** The result of a formula, or undefined if it can't be calculated reliably. */
export type Result = number | string | boolean | { error: string } | undefined

/**
 * The position of the cell being calculated, with rows and columns counted from 1. References
 * without a sheet name use its sheet, and ROW() and COLUMN() without an argument use its row and
 * column.
 */
interface Place {
  sheet: string
  row: number
  column: number
}

/** Calculates the formulas of a workbook. `book` holds the cells of each sheet by row. */
export class Calculation {
  /**
   * Shared by all formulas of the instance and never reset. Once the limit is passed, further
   * range reads fail too, while results already stored remain available.
   */
  private reads = 0
  private readonly running = new Set<Cell>()
  /**
   * Keyed by the cell object itself, so two cells with the same formula text are calculated
   * separately.
   */
  private readonly results = new Map<Cell, Content>()
  /**
   * The length of the longest row in each sheet, at least 1. `read` uses it to cut off references
   * to whole rows.
   */
  private readonly widths: Map<string, number>

  constructor(
    private readonly book: Map<string, Cell[][]>,
    private readonly maxReads = defaultMaxReads,
  ) {
    this.widths = new Map(
      Array.from(book, ([name, rows]) => [
        name,
        rows.reduce((most, { length }) => Math.max(most, length), 1),
      ]),
    )
  }

  resultOf(cell: Cell, place: Place): Result {
    const content = this.contentOf(cell, place)
    if (content instanceof CellError) return { error: content.message }
    return content instanceof Error ? undefined : content
  }

  private contentOf(cell: Cell, place: Place): Content {
    if (cell.formula === undefined) return cell.value
    // Failures are stored like values, so a failing cell isn't calculated again for each formula
    // that refers to it.
    if (!this.results.has(cell)) this.results.set(cell, this.calculate(cell, place))
    return this.results.get(cell)
  }

  private calculate(cell: Cell, place: Place): Content {
    if (this.running.has(cell)) return new UncertainResult() // a circular reference
    this.running.add(cell)
    try {
      const expression = parseFormula(cell.formula!)
      if (!expression) return new UncertainResult()
      // `valueOf` throws if more than one cell is left, so a formula such as =A1:A3 ends without a
      // result.
      const result = valueOf(this.evaluate(expression, place)) ?? 0 // a reference to an empty cell shows 0
      if (typeof result !== 'number') return result
      // Catches overflow and NaN, for example from SQRT(-1), in one place, so the calculators
      // needn't check for them.
      return Number.isFinite(result) ? roundToPrecision(result) : new CellError('#NUM!')
    } catch (error) {
      // Returned instead of thrown, so that a formula reading this cell fails only if it uses the
      // content. COUNT, for instance, can skip a `CellError`.
      return error as Error // includes a stack overflow in a long chain of references
    } finally {
      this.running.delete(cell)
    }
  }

  private evaluate(expression: Expression, place: Place): Operand {
    const evaluate = (part: Expression) => this.evaluate(part, place)
    switch (expression.kind) {
      case 'constant':
        return expression.value
      case 'range':
        return this.read(expression, place)
      case 'negative':
        return mapValues([evaluate(expression.of)], ([value]) => -numberOf(value))
      case 'percent':
        return mapValues([evaluate(expression.of)], ([value]) => numberOf(value) / 100)
      case 'operator':
        return mapValues([evaluate(expression.left), evaluate(expression.right)], ([left, right]) =>
          operate(expression.operator, left, right),
        )
      case 'call':
        return this.call(expression, place)
    }
  }

  private call({ name, args }: Extract<Expression, { kind: 'call' }>, place: Place): Operand {
    // Evaluates an argument only when asked, so the branch of an IF that isn't chosen can't cause
    // an error or a circular reference. `otherwise` replaces an argument that is left out:
    // IF(TRUE,,2) gives 0.
    const evaluate = (index: number, otherwise: Value) =>
      args[index] ? this.evaluate(args[index], place) : otherwise
    switch (name) {
      case 'IF':
        if (truthOf(evaluate(0, false))) return evaluate(1, 0)
        return args.length > 2 ? evaluate(2, 0) : false
      case 'IFS': {
        // Conditions stand at even indexes, each followed by its value. The search stops at the
        // first true condition, so later ones aren't evaluated.
        const fitting = args.findIndex((_, index) => index % 2 === 0 && truthOf(evaluate(index, false)))
        if (fitting < 0) throw new CellError('#N/A')
        return evaluate(fitting + 1, 0)
      }
      case 'IFERROR':
      case 'IFNA':
        try {
          // `valueOf` has to run inside the `try`, because a reference to a failing cell returns
          // its error as content and only throws here.
          return valueOf(evaluate(0, 0))
        } catch (error) {
          // An `UncertainResult` is passed on, since it isn't known whether Excel would show an
          // error and use the fallback.
          const isMeant = error instanceof CellError && (name === 'IFERROR' || error.message === '#N/A')
          if (!isMeant) throw error
          return evaluate(1, 0)
        }
      case 'SUBTOTAL':
        return this.subtotal(args, place)
      case 'ROW':
      case 'COLUMN': {
        const [of] = args
        // The argument is used for its position and isn't read, so anything but a reference has no
        // answer here.
        if (of && of.kind !== 'range') throw new UncertainResult()
        return name === 'ROW' ? (of?.range.top ?? place.row) : (of?.range.left ?? place.column)
      }
    }
    // `hasOwn` keeps inherited properties such as `__proto__` from being taken for functions.
    const calculator = Object.hasOwn(calculators, name) ? calculators[name] : undefined
    if (!calculator || args.includes(undefined)) throw new UncertainResult()
    // Errors become operands here, so that functions like ISERROR can examine them; the others
    // throw them when they use the operand.
    const operands = args.map((arg) => attempt(() => this.evaluate(arg!, place)))
    // LEFT(B2:B4,1) therefore gives three texts, which can then be compared one by one inside
    // SUMPRODUCT.
    return takesSingleValues.test(name)
      ? mapValues(operands, (values) => valueOf(calculator(...values)))
      : calculator(...operands)
  }

  /** Calculates SUBTOTAL, which ignores other subtotals in its ranges. */
  private subtotal([kind, ...ranges]: (Expression | undefined)[], place: Place): Operand {
    // The index is the function number in the formula: 9 selects SUM, and so does 109 because of
    // the remainder. Gaps and numbers beyond the list find no calculator and end as uncertain.
    const names = ['', 'AVERAGE', 'COUNT', 'COUNTA', 'MAX', 'MIN', 'PRODUCT', '', '', 'SUM']
    const calculator = calculators[names[kind ? numberOf(this.evaluate(kind, place)) % 100 : 0] ?? '']
    if (!calculator) throw new UncertainResult()
    // Such cells are read as empty, so a grand total doesn't count amounts twice.
    const isCounted = ({ formula = '' }: Cell) => !formula.includes('SUBTOTAL(')
    return calculator(
      ...ranges.map((range) => {
        if (range?.kind !== 'range') throw new UncertainResult()
        return this.read(range, place, isCounted)
      }),
    )
  }

  private read(
    { sheet, range }: Extract<Expression, { kind: 'range' }>,
    place: Place,
    isWanted: (cell: Cell) => boolean = () => true,
  ): Matrix {
    const name = sheet ?? place.sheet
    const rows = this.book.get(name)
    if (!rows) throw new UncertainResult()
    const { left, top } = range
    // Cuts a reference such as C:C down to the rows that exist, but keeps at least one. With five
    // rows, E9 has `top` 9 and `bottom` min(9, max(5, 9)) = 9, so it reads a single empty cell.
    const bottom = Math.min(range.bottom, Math.max(rows.length, top))
    const right = Math.min(range.right, Math.max(this.widths.get(name)!, left))
    // Counted before the loop, so a range that is too large is given up without being read.
    this.reads += (bottom - top + 1) * (right - left + 1)
    if (this.reads > this.maxReads) throw new UncertainResult()
    const values: Matrix = []
    for (let row = top; row <= bottom; row++) {
      const line: Content[] = []
      for (let column = left; column <= right; column++) {
        const cell = rows[row - 1]?.[column - 1]
        const isRead = cell && isWanted(cell)
        // The cell gets its own place, so that ROW() or a reference without a sheet name in its
        // formula isn't resolved from the cell that refers to it.
        line.push(isRead ? this.contentOf(cell, { sheet: name, row, column }) : undefined)
      }
      values.push(line)
    }
    return values
  }
}

function operate(operator: string, left: Value, right: Value): Value {
  switch (operator) {
    case '+':
      // Sums and differences are rounded at once, because binary remainders would otherwise show
      // up in a later comparison or division: 0.1+0.2-0.3 should be exactly 0.
      return roundToPrecision(numberOf(left) + numberOf(right))
    case '-':
      return roundToPrecision(numberOf(left) - numberOf(right))
    case '*':
      return numberOf(left) * numberOf(right)
    case '/': {
      const [dividend, divisor] = [numberOf(left), numberOf(right)]
      if (divisor === 0) throw new CellError('#DIV/0!')
      return dividend / divisor
    }
    case '^':
      return numberOf(left) ** numberOf(right)
    case '&':
      return textOf(left) + textOf(right)
    case '=':
      return compare(left, right) === 0
    case '<>':
      return compare(left, right) !== 0
    case '<':
      return compare(left, right) < 0
    case '>':
      return compare(left, right) > 0
    case '<=':
      return compare(left, right) <= 0
    default:
      return compare(left, right) >= 0
  }
}

/** Returns an error as a value, because some functions accept errors. */
function attempt<Result extends Operand>(calculate: () => Result): Result | Error {
  try {
    return calculate()
  } catch (error) {
    return error as Error
  }
}

/** Calculates with single values, or element by element with the values of ranges. */
function mapValues(operands: Operand[], calculate: (values: Value[]) => Value): Operand {
  // References to one cell also arrive as matrices. They are left out here and count as single
  // values, so C2:C4*D2 multiplies each of the three cells by D2.
  const matrices = operands.filter(isMatrix).filter((matrix) => matrix.length > 1 || matrix[0]!.length > 1)
  const [first] = matrices
  if (!first) return calculate(operands.map(valueOf))
  // Ranges must have the same shape; a column combined with a row isn't expanded to a grid.
  if (matrices.some((matrix) => matrix.length !== first.length || matrix[0]!.length !== first[0]!.length))
    throw new UncertainResult()
  // An error stays in its own element instead of ending the calculation. In
  // 0/((A2:A4="王五")*(B2:B4="研发")) the products are 0, 0 and 1, so the elements are #DIV/0!,
  // #DIV/0! and 0, and LOOKUP passes over the errors to the third row.
  return first.map((cells, row) =>
    cells.map((_, column) =>
      attempt(() =>
        calculate(
          operands.map((operand) =>
            valueOf(isMatrix(operand) && matrices.includes(operand) ? operand[row]![column] : operand),
          ),
        ),
      ),
    ),
  )
}
