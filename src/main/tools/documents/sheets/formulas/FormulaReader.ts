/*
 * Checks the tokens of a formula, builds the text to store and records how each reference is used.
 * The caller feeds every token to `take` in order and then calls `finish`. A stack of open
 * brackets tells which function a reference belongs to and how many arguments have been read,
 * while the previous token links operators to the ranges beside them. `convertAmounts` and
 * `convertDates` rely on these records to decide which texts become numbers.
 */
import { isOneCell, parseRange, type CellRange } from '../../../../base/documents/address'
import {
  isCondition,
  isSumming,
  argumentsOf,
  acceptsRanges,
  isSpilling,
  usesOnlyPosition,
  storedName,
} from './functions'

/** A cell range that a formula refers to. Without `sheet`, it is on the formula's own sheet. */
export interface Reference extends CellRange {
  sheet?: string
  /** The operators directly before and after the reference. */
  operators: string
  /** Whether the reference is an argument of a function that adds up or compares numbers. */
  isSummed: boolean
  /** Whether the reference only selects the cells that are added up. */
  isCondition: boolean
}

export interface Formula {
  /** The formula as stored in the file. */
  text: string
  /**
   * Leaves out references of which a function uses only the position, so their cells aren't
   * treated as read values.
   */
  ranges: Reference[]
  /** Whether the formula calculates with whole ranges. A plain formula would use only one cell of each range. */
  isArray: boolean
}

interface Bracket {
  kind: 'call' | 'group' | 'list'
  /** The name of the called function. */
  name: string
  /**
   * The separators seen so far, which is also the index of the current argument, counted from 0.
   */
  separators: number
}

const maxNesting = 64
const maxTextLength = 255

/** Validates a formula token by token, and throws at the first token that isn't allowed at its position. */
export class FormulaReader {
  private text = ''
  private readonly ranges: Reference[] = []
  private isArray = false
  private readonly openBrackets: Bracket[] = []
  private expectsValue = true
  /** Whether the next argument may be omitted. */
  private canBeOmitted = false
  private sheet: string | undefined
  /**
   * The last token apart from blanks and sheet names. Skipping those lets "1 + 'Data'!A1" still
   * link the plus to A1.
   */
  private previousToken = { kind: '', text: '' }

  constructor(
    private readonly sheets: Map<string, string>,
    private readonly names: ReadonlySet<string> = new Set(),
  ) {}

  take(kind: string, text: string): void {
    if (this.sheet !== undefined && kind !== 'range') throw new Error('工作表名后面应是单元格地址')
    if (kind === 'blank') {
      this.text += ' '
      return
    }
    if (kind === 'operator') this.takeOperator(text)
    else if (kind === 'mark' && text !== '(' && text !== '{') this.takeMark(text)
    else this.takeValue(kind, text)
    // Runs after the token was handled, because the methods above need to see the one before it.
    if (kind !== 'sheet') this.previousToken = { kind, text }
  }

  finish(): Formula {
    if (this.openBrackets.length > 0) throw new Error('括号没有闭合')
    if (this.expectsValue) throw new Error(this.text.trim() ? '公式不完整' : '公式为空')
    return { text: this.text.trim(), ranges: this.ranges, isArray: this.isArray }
  }

  private takeOperator(text: string): void {
    if (this.expectsValue && text !== '-' && text !== '+') throw new Error(`「${text}」前面缺少内容`)
    const range = this.previousToken.kind === 'range' ? this.ranges.at(-1) : undefined
    if (range) this.calculateWith(range, text)
    // The right-hand side is due now, so a formula can't end here.
    this.expectsValue = true
    this.canBeOmitted = false
    this.text += text
  }

  private takeMark(text: string): void {
    const inside = this.openBrackets.at(-1)
    const isLeftOut = this.expectsValue && this.canBeOmitted && inside?.kind === 'call'
    if (this.expectsValue && !isLeftOut) throw new Error(`「${text}」前面缺少内容`)
    if (text === '%') {
      this.text += text
      return
    }
    if (text === ',' || text === ';') {
      // In plain parentheses a comma can only join ranges, as in "(A1:A3,C1:C3)"; after anything
      // else it is refused.
      const isUnion = inside?.kind === 'group' && this.previousToken.kind === 'range'
      if (!inside || (inside.kind === 'group' && !isUnion)) throw new Error(`多余的「${text}」`)
      this.text += inside.kind === 'list' ? text : ','
      // Counted on the innermost bracket, so the commas of a union or a list don't add to the
      // arguments of the call around it.
      inside.separators++
      this.expectsValue = true
      this.canBeOmitted = inside.kind === 'call'
      return
    }
    if (!inside || (inside.kind === 'list') !== (text === '}')) throw new Error(`多余的「${text}」`)
    // "NOW()" has 0 arguments, "SUM(A1)" has 1, and "IF(A1,,0)" has 3, because an omitted argument
    // between separators counts.
    if (inside.kind === 'call')
      checkArguments(inside.name, isLeftOut && inside.separators === 0 ? 0 : inside.separators + 1)
    this.openBrackets.pop()
    this.text += text
    this.expectsValue = false
  }

  private takeValue(kind: string, text: string): void {
    if (!this.expectsValue) throw new Error(`「${text}」前面缺少运算符`)
    // Signs come through `takeOperator`, so "{-1,2}" is still possible.
    if (this.openBrackets.at(-1)?.kind === 'list' && !/^(?:text|number|name|fault)$/.test(kind))
      throw new Error('花括号中只能有数字和文字')
    // The previous token is the call itself only at the first argument, so the display text isn't
    // tested. The address has to be a literal: a cell reference or a nested call is refused too.
    if (/^hyperlink\s*\(/i.test(this.previousToken.text) && !/^"(?:https?:\/\/|mailto:|#)/i.test(text))
      throw new Error('HYPERLINK 的地址应是以 https://、mailto: 或 # 开头的文字')
    if (kind === 'sheet') return this.takeSheet(text)
    // The lookup is in lower case, so `names` has to hold its entries in lower case.
    if (kind === 'name' && !/^(?:true|false)$/i.test(text) && !this.names.has(text.toLowerCase()))
      throw new Error(`名称「${text}」不存在，请改用单元格地址，文字请加双引号`)
    // The 2 stands for the surrounding quotes, which are part of the token.
    if (kind === 'text' && text.length > maxTextLength + 2)
      throw new Error(`公式中的一段文字最多 ${maxTextLength} 字，请放到单元格中再引用`)
    if (kind === 'range') this.takeRange(text)
    this.expectsValue = kind === 'call' || kind === 'mark'
    this.canBeOmitted = kind === 'call'
    if (kind === 'call') this.takeCall(text)
    else this.text += kind === 'text' ? text : text.toUpperCase()
    if (kind === 'mark') this.openBracket(text === '(' ? 'group' : 'list')
  }

  private takeCall(text: string): void {
    const name = text
      .replace(/\s*\($/, '')
      .toUpperCase()
      .replace(/^_XLFN\.(?:_XLWS\.)?/, '')
    // Doubles as the check that the function exists, so `checkArguments` can rely on finding its
    // limits later.
    if (!argumentsOf(name)) throw new Error(`没有可用的函数「${name}」`)
    if (isSpilling(name)) {
      if (this.text.trim() === '') throw new Error(`${name} 的结果会占用多个单元格，请直接写入结果`)
      // Within another formula, the function hands over many values at once, so the formula has to
      // be stored as an array formula.
      this.isArray = true
    }
    this.text += `${storedName(name)}(`
    this.openBracket('call', name)
  }

  private openBracket(kind: Bracket['kind'], name = ''): void {
    // Groups and lists count towards the limit as well as calls.
    if (this.openBrackets.length === maxNesting) throw new Error(`嵌套过深，最多 ${maxNesting} 层`)
    this.openBrackets.push({ kind, name, separators: 0 })
  }

  private takeSheet(text: string): void {
    const name = text.slice(0, -1).replace(/^'|'$/g, '').replaceAll("''", "'")
    this.sheet = this.sheets.get(name.toLowerCase())
    if (this.sheet === undefined)
      throw new Error(`工作表「${name}」不存在，可引用的有：${[...new Set(this.sheets.values())].join('、')}`)
    this.text += `'${this.sheet.replaceAll("'", "''")}'!`
  }

  private takeRange(text: string): void {
    const place = parseRange(text)
    if (!place) throw new Error(`单元格地址「${text}」超出了工作表`)
    // Looks past groups and lists, so the range in "SUM((A1:A3))" still counts as an argument of
    // SUM.
    const call = this.openBrackets.findLast(({ kind }) => kind === 'call')
    const range = {
      ...place,
      sheet: this.sheet,
      operators: '',
      isSummed: isSumming(call?.name),
      isCondition: call !== undefined && isCondition(call.name, call.separators),
    }
    if (!usesOnlyPosition(this.openBrackets.at(-1)?.name)) this.ranges.push(range)
    this.sheet = undefined
    // Handles the operator before the range; the one after it is added by `takeOperator`. In
    // "A1*B1", both references therefore record "*".
    if (this.previousToken.kind === 'operator') this.calculateWith(range, this.previousToken.text)
  }

  private calculateWith(range: Reference, operator: string): void {
    // A colon builds a larger range and doesn't calculate with the values.
    if (operator === ':') return
    range.operators += operator
    // "A1:A3*2" on its own needs an array formula. One enclosing function that accepts ranges is
    // enough to avoid that, however deep the reference lies.
    this.isArray ||= !isOneCell(range) && !this.openBrackets.some(({ name }) => acceptsRanges(name))
  }
}

function checkArguments(name: string, count: number): void {
  const { least, most } = argumentsOf(name)!
  if (count >= least && count <= most) return
  const wanted = least === most ? least : count < least ? `至少 ${least}` : `最多 ${most}`
  throw new Error(
    `函数 ${name} 需要${typeof wanted === 'number' ? ' ' : ''}${wanted} 个参数，实际有 ${count} 个`,
  )
}
