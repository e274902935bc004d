/*
 * Checks a single formula, rewrites it for the file and collects the ranges it reads.
 * `readFormula` narrows full-width marks, cuts the source into tokens and hands them in order to a
 * new `FormulaReader`, which tracks whether a value or an operator is due. Whatever doesn't fit is
 * thrown as an error with a message for the model. `finish` has to come last, because only then
 * can open brackets and a missing value be noticed.
 */
import { parseRange, type CellRange } from './address'

export interface Formula {
  /** As the file format wants it. */
  text: string
  /** What it reads; without a sheet, from its own. */
  ranges: (CellRange & { sheet?: string })[]
}

/**
 * The order of the alternatives decides: a range is tried before a number, so that "2:5" means
 * rows, and a call before a name. The lookahead after an address keeps LOG10( from being read as
 * the cell LOG10. With the flag `y`, a match has to start exactly at `lastIndex`, so no character
 * is skipped unnoticed.
 */
const tokens = new RegExp(
  [
    String.raw`(?<blank>\s+)`,
    String.raw`(?<text>"(?:[^"]|"")*")`,
    String.raw`(?<sheet>'(?:[^']|'')+'!|[\p{L}\p{N}_.]+!)`,
    String.raw`(?<fault>#(?:REF!|N\/A|NAME\?|DIV\/0!|VALUE!|NUM!|NULL!))`,
    String.raw`(?<range>\$?[A-Z]{1,3}\$?\d{1,7}(?::\$?[A-Z]{1,3}\$?\d{1,7})?(?![\w.(])|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}(?![\w.(])|\$?\d+:\$?\d+)`,
    String.raw`(?<number>(?:\d+\.?\d*|\.\d+)(?:E[-+]?\d+)?)`,
    String.raw`(?<call>[\p{L}_][\p{L}\p{N}_.]*\s*\()`,
    String.raw`(?<name>[\p{L}_][\p{L}\p{N}_.]*)`,
    String.raw`(?<operator><=|>=|<>|[-+*/^&=<>:])`,
    String.raw`(?<mark>[%(){},;])`,
  ].join('|'),
  'iuy',
)

/** Written with full-width marks, as Chinese keyboards do. */
const narrow: Record<string, string> = {
  '（': '(',
  '）': ')',
  '，': ',',
  '：': ':',
  '；': ';',
  '＋': '+',
  '－': '-',
  '×': '*',
  '÷': '/',
  '“': '"',
  '”': '"',
}

/** Younger than the file format, which therefore marks them. */
const younger = new Set(
  `ACOT AGGREGATE ARABIC BASE BETA.DIST BINOM.DIST BITAND BITOR CEILING.MATH CHISQ.DIST COMBINA CONCAT
CONFIDENCE.NORM COVARIANCE.P COVARIANCE.S DAYS DECIMAL ENCODEURL EXPON.DIST FLOOR.MATH FORECAST.LINEAR
FORMULATEXT GAMMA GAUSS IFNA IFS ISFORMULA ISOWEEKNUM MAXIFS MINIFS MODE.MULT MODE.SNGL NORM.DIST NORM.INV
NORM.S.DIST NORM.S.INV NUMBERVALUE PDURATION PERCENTILE.EXC PERCENTILE.INC PERCENTRANK.EXC PERCENTRANK.INC
PERMUTATIONA PHI POISSON.DIST QUARTILE.EXC QUARTILE.INC RANK.AVG RANK.EQ RRI SHEET SHEETS SKEW.P STDEV.P
STDEV.S SWITCH T.DIST T.INV T.TEST TEXTJOIN UNICHAR UNICODE VAR.P VAR.S XOR Z.TEST XLOOKUP XMATCH
TEXTBEFORE TEXTAFTER`.split(/\s+/),
)
/** They fill several cells, which only the program itself can lay out. */
const spilling = new Set(
  'FILTER SORT SORTBY UNIQUE SEQUENCE RANDARRAY TEXTSPLIT VSTACK HSTACK TOROW TOCOL WRAPROWS WRAPCOLS TAKE DROP CHOOSECOLS CHOOSEROWS EXPAND'.split(
    ' ',
  ),
)

/**
 * Checks a formula and brings it into the form of the file. A broken one would make Excel repair the file
 * on opening, and leave the formula out. `sheets` leads from the names in lower case to the written ones.
 */
export function readFormula(given: string, sheets: Map<string, string>): Formula {
  const source = withNarrowMarks(given.trim().replace(/^=+/, ''))
  const reader = new FormulaReader(sheets)
  // The expression is shared by all calls, and an error thrown by the reader leaves `lastIndex` in
  // the middle of the previous formula.
  tokens.lastIndex = 0
  while (tokens.lastIndex < source.length) {
    // Kept for the error message, because a failed `exec` sets `lastIndex` back to 0.
    const start = tokens.lastIndex
    const match = tokens.exec(source)
    if (!match) throw new Error(`无法识别「${source.slice(start, start + 10)}」`)
    const [kind, text] = Object.entries(match.groups!).find(([, value]) => value !== undefined)!
    reader.take(kind, text!)
  }
  return reader.finish()
}

class FormulaReader {
  private text = ''
  private readonly ranges: Formula['ranges'] = []
  /** What is open: the brackets of calls, groups and lists of constants. */
  private readonly open: ('call' | 'group' | 'list')[] = []
  /**
   * True at the start and after an operator, a separator or an opening bracket; false after a
   * complete value. This alternation is what rejects "A1 B1" and "1+*2".
   */
  private wantsValue = true
  /** Whether an argument may be left out here. */
  private mayBeEmpty = false
  /**
   * Set between a sheet name and its address. Not even a blank may come between them.
   */
  private sheet: string | undefined

  constructor(private readonly sheets: Map<string, string>) {}

  take(kind: string, text: string): void {
    if (this.sheet !== undefined && kind !== 'range') throw new Error('工作表名后面应是单元格地址')
    if (kind === 'blank') this.text += ' '
    else if (kind === 'operator') this.takeOperator(text)
    else if (kind === 'mark' && text !== '(' && text !== '{') this.takeMark(text)
    else this.takeValue(kind, text)
  }

  finish(): Formula {
    if (this.open.length > 0) throw new Error('括号没有闭合')
    // Also catches a formula that ends after a sheet name, because `takeSheet` leaves `wantsValue`
    // set.
    if (this.wantsValue) throw new Error(this.text.trim() ? '公式不完整' : '公式为空')
    return { text: this.text.trim(), ranges: this.ranges }
  }

  private takeOperator(text: string): void {
    if (this.wantsValue && text !== '-' && text !== '+') throw new Error(`「${text}」前面缺少内容`)
    this.wantsValue = true
    // After a sign the argument has begun, so "SUM(-)" is refused although "NOW()" is fine.
    this.mayBeEmpty = false
    this.text += text
  }

  private takeMark(text: string): void {
    const inside = this.open.at(-1)
    // Lets "IF(A1,,0)" pass, but not "(,1)" or "{1,,2}", because only the arguments of calls may
    // be left out.
    if (this.wantsValue && !(this.mayBeEmpty && inside === 'call')) throw new Error(`「${text}」前面缺少内容`)
    if (text === '%') {
      this.text += text
      return
    }
    if (text === ',' || text === ';') {
      if (!inside) throw new Error(`多余的「${text}」`)
      // In a list of constants a semicolon separates rows and has to stay. Elsewhere it is taken
      // for a comma.
      this.text += inside === 'list' ? text : ','
      this.wantsValue = true
      this.mayBeEmpty = inside === 'call'
      return
    }
    if (!inside || (inside === 'list') !== (text === '}')) throw new Error(`多余的「${text}」`)
    this.open.pop()
    this.text += text
    // The closed bracket as a whole now counts as a value, even for a call without arguments.
    this.wantsValue = false
  }

  private takeValue(kind: string, text: string): void {
    if (!this.wantsValue) throw new Error(`「${text}」前面缺少运算符`)
    if (kind === 'sheet') return this.takeSheet(text)
    if (kind === 'name' && !/^(?:true|false)$/i.test(text))
      throw new Error(`名称「${text}」不存在，请改用单元格地址，文字请加双引号`)
    if (kind === 'range') this.takeRange(text)
    this.wantsValue = kind === 'call' || kind === 'mark'
    this.mayBeEmpty = kind === 'call'
    if (kind === 'call') this.takeCall(text)
    else this.text += kind === 'text' ? text : text.toUpperCase()
    if (kind === 'mark') this.open.push(text === '(' ? 'group' : 'list')
  }

  private takeCall(text: string): void {
    const name = text
      .replace(/\s*\($/, '')
      .toUpperCase()
      .replace(/^_XLFN\.(?:_XLWS\.)?/, '')
    if (!/^[A-Z][A-Z\d.]*$/.test(name)) throw new Error(`没有名为「${name}」的函数`)
    if (name === 'LET' || name === 'LAMBDA') throw new Error(`不支持 ${name}，请改用普通函数`)
    // Only a formula that starts with such a function is refused. Inside another call, as in
    // "SUM(FILTER(…))", the result can end up in one cell.
    if (spilling.has(name) && this.text.trim() === '')
      throw new Error(`${name} 的结果会占用多个单元格，请直接写入结果`)
    // These two carry a second prefix in the file: FILTER is stored as "_xlfn._xlws.FILTER(".
    // Prefixes that the model wrote itself were removed above, so they don't double.
    const webSheet = name === 'FILTER' || name === 'SORT' ? '_xlws.' : ''
    this.text += `${younger.has(name) || spilling.has(name) ? '_xlfn.' : ''}${webSheet}${name}(`
    this.open.push('call')
  }

  private takeSheet(text: string): void {
    const name = text.slice(0, -1).replace(/^'|'$/g, '').replaceAll("''", "'")
    this.sheet = this.sheets.get(name.toLowerCase())
    if (this.sheet === undefined)
      throw new Error(`工作表「${name}」不存在，可引用的有：${[...new Set(this.sheets.values())].join('、')}`)
    // Writes the sheet's real spelling and always quotes it, which spares a check for blanks or
    // other special characters. An apostrophe in the name is doubled.
    this.text += `'${this.sheet.replaceAll("'", "''")}'!`
  }

  private takeRange(text: string): void {
    const range = parseRange(text)
    if (!range) throw new Error(`单元格地址「${text}」超出了工作表`)
    this.ranges.push({ ...range, sheet: this.sheet })
    this.sheet = undefined
  }
}

function withNarrowMarks(formula: string): string {
  // A text in straight quotes matches as a whole and isn't found in `narrow`, so the full-width
  // marks inside it survive.
  return formula.replace(/"(?:[^"]|"")*"|[（），：；＋－×÷“”]/g, (part) => narrow[part] ?? part)
}
