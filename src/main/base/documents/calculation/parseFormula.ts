/*
 * Turns the text of a formula into a tree of expressions. A regular expression first splits the
 * text into tokens, then `Parser` builds the tree by recursive descent, using precedence levels
 * for the operators. Its methods share one position in the token list and move it past what they
 * consume. Failure is passed up as undefined, so a formula is either understood as a whole or
 * given up.
 */
import { parseRange, type CellRange } from '../address'

/**
 * An undefined entry in `args` is an argument left out between commas, which IF and IFS treat
 * differently from other functions.
 */
export type Expression =
  | { kind: 'constant'; value: number | string | boolean }
  | { kind: 'range'; sheet?: string; range: CellRange }
  | { kind: 'call'; name: string; args: (Expression | undefined)[] }
  | { kind: 'operator'; operator: string; left: Expression; right: Expression }
  | { kind: 'negative' | 'percent'; of: Expression }

/**
 * The lookaheads settle what a token is: 1:3 is a range of rows, not the number 1, and LOG10( is a
 * name, not a cell. The sticky flag rules out gaps, so an unknown character stops the parsing.
 */
const token =
  /\s*(?:(?<number>(?:\d+\.?\d*|\.\d+)(?:E[-+]?\d+)?)(?![\w:!])|(?<text>"(?:[^"]|"")*")|(?:'(?<sheet>(?:[^']|'')+)'!)?(?<range>\$?[A-Z]{1,3}\$?\d{1,7}(?::\$?[A-Z]{1,3}\$?\d{1,7})?(?![\w.(])|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}(?![\w.(])|\$?\d+:\$?\d+)|(?<name>[A-Z_][\w.]*)|(?<sign><=|>=|<>|[-+*/^&=<>%(),]))\s*/y

const precedences: Record<string, number> = {
  ...{ '=': 1, '<>': 1, '<': 1, '>': 1, '<=': 1, '>=': 1 },
  ...{ '&': 2, '+': 3, '-': 3, '*': 4, '/': 4, '^': 5 },
}

/**
 * Parses a formula as stored in the file. Returns undefined if it contains unsupported syntax, such as an array in
 * braces.
 */
export function parseFormula(formula: string): Expression | undefined {
  const tokens: RegExpExecArray['groups'][] = []
  // The expression is shared between calls and still points to the end of the last formula that
  // was split completely.
  token.lastIndex = 0
  while (token.lastIndex < formula.length) {
    const match = token.exec(formula)
    if (!match) return undefined
    tokens.push(match.groups)
  }
  const parser = new Parser(tokens)
  const expression = parser.expression(0)
  // Leftover tokens, such as a surplus closing parenthesis, make the formula invalid.
  return parser.isAtEnd() ? expression : undefined
}

class Parser {
  private at = 0

  constructor(private readonly tokens: RegExpExecArray['groups'][]) {}

  isAtEnd(): boolean {
    return this.at === this.tokens.length
  }

  expression(minPrecedence: number): Expression | undefined {
    let left = this.operand()
    while (left) {
      const operator = this.tokens[this.at]?.sign ?? ''
      const precedence = precedences[operator] ?? 0
      // Stopping at equal precedence groups from the left: 2^3^2 is (2^3)^2 = 64. Other tokens
      // have precedence 0 and end the expression.
      if (precedence <= minPrecedence) return left
      this.at++
      const right = this.expression(precedence)
      left = right && { kind: 'operator', operator, left, right }
    }
    return undefined
  }

  private operand(): Expression | undefined {
    if (this.takeSign('+')) return this.operand()
    const isNegative = this.takeSign('-') // unary minus has a higher precedence than a power: -2^2 is 4
    let operand = isNegative ? this.operand() : this.value()
    if (isNegative) operand &&= { kind: 'negative', of: operand }
    // Applies after the sign and before any operator, so in -2^2+10% the last operand is 0.1 and
    // the result 4.1.
    while (operand && this.takeSign('%')) operand = { kind: 'percent', of: operand }
    return operand
  }

  private value(): Expression | undefined {
    const { number, text, range, sheet, name, sign } = this.tokens[this.at++] ?? {}
    if (number) return { kind: 'constant', value: Number(number) }
    if (text) return { kind: 'constant', value: text.slice(1, -1).replaceAll('""', '"') }
    if (range) {
      const place = parseRange(range)
      return place && { kind: 'range', sheet: sheet?.replaceAll("''", "'"), range: place }
    }
    if (name && this.takeSign('(')) return this.call(name)
    // Names other than TRUE and FALSE, such as defined names, aren't resolved.
    if (name) return /^(?:TRUE|FALSE)$/.test(name) ? { kind: 'constant', value: name === 'TRUE' } : undefined
    if (sign !== '(') return undefined
    const inside = this.expression(0)
    return this.takeSign(')') ? inside : undefined
  }

  private call(name: string): Expression | undefined {
    // Newer functions are stored with this prefix, which has to go before the lookup by name.
    const call = {
      kind: 'call' as const,
      name: name.replace(/^_XLFN\./i, ''),
      args: [] as (Expression | undefined)[],
    }
    if (this.takeSign(')')) return call
    do {
      // In IF(A1,,2) the second argument starts at a comma, so undefined keeps its place and 2
      // remains the third.
      const isLeftOut = /^[,)]$/.test(this.tokens[this.at]?.sign ?? '')
      const argument = isLeftOut ? undefined : this.expression(0)
      if (!isLeftOut && !argument) return undefined
      call.args.push(argument)
    } while (this.takeSign(','))
    return this.takeSign(')') ? call : undefined
  }

  private takeSign(sign: string): boolean {
    const isThere = this.tokens[this.at]?.sign === sign
    if (isThere) this.at++
    return isThere
  }
}
