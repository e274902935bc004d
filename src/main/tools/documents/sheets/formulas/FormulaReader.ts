import { isOneCell, parseRange, type CellRange } from '../address'
import { addsUp, argumentsOf, calculatesRanges, isSpilling, readsAddress, storedName } from './functions'

/** What a formula reads; without a sheet, from its own. */
export interface Reference extends CellRange {
  sheet?: string
  /** The operators right beside it. */
  operators: string
  /** Whether a function adds up or compares its numbers. */
  isSummed: boolean
}

export interface Formula {
  /** As the file format wants it. */
  text: string
  ranges: Reference[]
  /** Whether it calculates with whole ranges. A plain formula would take one cell of each. */
  isArray: boolean
}

interface Bracket {
  kind: 'call' | 'group' | 'list'
  /** Of the function that is called. */
  name: string
  separators: number
}

const deepestNesting = 64
const longestText = 255

/** Takes a formula piece by piece, and throws at the first that doesn't belong there. */
export class FormulaReader {
  private text = ''
  private readonly ranges: Reference[] = []
  private isArray = false
  private readonly open: Bracket[] = []
  private wantsValue = true
  /** Whether an argument may be left out here. */
  private mayBeEmpty = false
  private sheet: string | undefined
  private before = { kind: '', text: '' }

  constructor(private readonly sheets: Map<string, string>) {}

  take(kind: string, text: string): void {
    if (this.sheet !== undefined && kind !== 'range') throw new Error('工作表名后面应是单元格地址')
    if (kind === 'blank') {
      this.text += ' '
      return
    }
    if (kind === 'operator') this.takeOperator(text)
    else if (kind === 'mark' && text !== '(' && text !== '{') this.takeMark(text)
    else this.takeValue(kind, text)
    if (kind !== 'sheet') this.before = { kind, text }
  }

  finish(): Formula {
    if (this.open.length > 0) throw new Error('括号没有闭合')
    if (this.wantsValue) throw new Error(this.text.trim() ? '公式不完整' : '公式为空')
    return { text: this.text.trim(), ranges: this.ranges, isArray: this.isArray }
  }

  private takeOperator(text: string): void {
    if (this.wantsValue && text !== '-' && text !== '+') throw new Error(`「${text}」前面缺少内容`)
    const range = this.before.kind === 'range' ? this.ranges.at(-1) : undefined
    if (range) this.calculateWith(range, text)
    this.wantsValue = true
    this.mayBeEmpty = false
    this.text += text
  }

  private takeMark(text: string): void {
    const inside = this.open.at(-1)
    const isLeftOut = this.wantsValue && this.mayBeEmpty && inside?.kind === 'call'
    if (this.wantsValue && !isLeftOut) throw new Error(`「${text}」前面缺少内容`)
    if (text === '%') {
      this.text += text
      return
    }
    if (text === ',' || text === ';') {
      const isUnion = inside?.kind === 'group' && this.before.kind === 'range'
      if (!inside || (inside.kind === 'group' && !isUnion)) throw new Error(`多余的「${text}」`)
      this.text += inside.kind === 'list' ? text : ','
      inside.separators++
      this.wantsValue = true
      this.mayBeEmpty = inside.kind === 'call'
      return
    }
    if (!inside || (inside.kind === 'list') !== (text === '}')) throw new Error(`多余的「${text}」`)
    if (inside.kind === 'call')
      checkArguments(inside.name, isLeftOut && inside.separators === 0 ? 0 : inside.separators + 1)
    this.open.pop()
    this.text += text
    this.wantsValue = false
  }

  private takeValue(kind: string, text: string): void {
    if (!this.wantsValue) throw new Error(`「${text}」前面缺少运算符`)
    if (this.open.at(-1)?.kind === 'list' && !/^(?:text|number|name|fault)$/.test(kind))
      throw new Error('花括号中只能有数字和文字')
    if (/^hyperlink\s*\(/i.test(this.before.text) && !/^"(?:https?:\/\/|mailto:|#)/i.test(text))
      throw new Error('HYPERLINK 的地址应是以 https://、mailto: 或 # 开头的文字')
    if (kind === 'sheet') return this.takeSheet(text)
    if (kind === 'name' && !/^(?:true|false)$/i.test(text))
      throw new Error(`名称「${text}」不存在，请改用单元格地址，文字请加双引号`)
    if (kind === 'text' && text.length > longestText + 2)
      throw new Error(`公式中的一段文字最多 ${longestText} 字，请放到单元格中再引用`)
    if (kind === 'range') this.takeRange(text)
    this.wantsValue = kind === 'call' || kind === 'mark'
    this.mayBeEmpty = kind === 'call'
    if (kind === 'call') this.takeCall(text)
    else this.text += kind === 'text' ? text : text.toUpperCase()
    if (kind === 'mark') this.openBracket(text === '(' ? 'group' : 'list')
  }

  private takeCall(text: string): void {
    const name = text
      .replace(/\s*\($/, '')
      .toUpperCase()
      .replace(/^_XLFN\.(?:_XLWS\.)?/, '')
    if (!argumentsOf(name)) throw new Error(`没有可用的函数「${name}」`)
    if (isSpilling(name)) {
      if (this.text.trim() === '') throw new Error(`${name} 的结果会占用多个单元格，请直接写入结果`)
      this.isArray = true
    }
    this.text += `${storedName(name)}(`
    this.openBracket('call', name)
  }

  private openBracket(kind: Bracket['kind'], name = ''): void {
    if (this.open.length === deepestNesting) throw new Error(`嵌套过深，最多 ${deepestNesting} 层`)
    this.open.push({ kind, name, separators: 0 })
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
    const range = {
      ...place,
      sheet: this.sheet,
      operators: '',
      isSummed: addsUp(this.open.findLast(({ kind }) => kind === 'call')?.name),
    }
    if (!readsAddress(this.open.at(-1)?.name)) this.ranges.push(range)
    this.sheet = undefined
    if (this.before.kind === 'operator') this.calculateWith(range, this.before.text)
  }

  private calculateWith(range: Reference, operator: string): void {
    if (operator === ':') return
    range.operators += operator
    this.isArray ||= !isOneCell(range) && !this.open.some(({ name }) => calculatesRanges(name))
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
