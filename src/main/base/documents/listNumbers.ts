import type { Paragraph } from './readBlocks'
import { readXml } from './readXml'

interface Level {
  format: string
  /** A pattern such as "第%1条", where "%1" is the number of the first level. */
  text: string
  start: number
  /** Whether the numbers of the levels above are shown as digits too. */
  isLegal?: boolean
}

/** Computes the numbers of list paragraphs. Word doesn't store them in the text, for example "第三条" in a contract. */
export class ListNumbers {
  private readonly kinds = new Map<string, Level[]>()
  /** The definition of each list. Lists with the same definition continue each other's numbers. */
  private readonly kindOf = new Map<string, string>()
  private readonly counts = new Map<string, number[]>()
  /** The first number of a list on a level where it doesn't continue the previous list. Removed once it is used. */
  private readonly restarts = new Map<string, number>()

  constructor(xml: string) {
    let list = ''
    let changedLevel = ''
    let levels: Level[] = []
    for (const piece of readXml(xml)) {
      if (piece.kind !== 'open') continue
      const { name, attribute } = piece
      const value = attribute('w:val') ?? ''
      const level = levels.at(-1)
      if (name === 'w:abstractNum') this.kinds.set(attribute('w:abstractNumId') ?? '', (levels = []))
      else if (name === 'w:num') [list, levels] = [attribute('w:numId') ?? '', []]
      else if (name === 'w:abstractNumId') this.kindOf.set(list, value)
      else if (name === 'w:lvlOverride') changedLevel = attribute('w:ilvl') ?? ''
      else if (name === 'w:startOverride') this.restarts.set(`${list} ${changedLevel}`, Number(value))
      else if (name === 'w:lvl') levels.push({ format: 'decimal', text: '', start: 1 })
      else if (!level) continue
      else if (name === 'w:start') level.start = Number(value)
      else if (name === 'w:numFmt') level.format = value
      else if (name === 'w:lvlText') level.text = value
      else if (name === 'w:isLgl') level.isLegal = value !== '0'
    }
  }

  /** Returns the number or bullet of the next paragraph in a list. */
  next({ id = '', level: depth = 0 }: NonNullable<Paragraph['list']>): string {
    const kind = this.kindOf.get(id) ?? ''
    const levels = this.kinds.get(kind) ?? []
    const level = levels[depth]
    if (!level) return ''
    const counts = this.counts.get(kind) ?? []
    const numbers = levels
      .slice(0, depth + 1)
      .map(({ start }, at) => counts[at] ?? start - (at === depth ? 1 : 0))
    const place = `${id} ${depth}`
    numbers[depth] = this.restarts.get(place) ?? numbers[depth]! + 1
    this.restarts.delete(place)
    this.counts.set(kind, numbers)
    if (level.format === 'bullet') return '-'
    return level.text.replace(/%(\d)/g, (_, place) => {
      const at = Number(place) - 1
      return formatNumber((level.isLegal ? undefined : levels[at]?.format) ?? 'decimal', numbers[at] ?? 1)
    })
  }
}

function formatNumber(format: string, number: number): string {
  if (/chinese|taiwanese|japanese|ideograph/i.test(format)) return inChinese(number)
  if (format === 'none') return ''
  if (/letter/i.test(format)) return inCase(format, inLetters(number))
  if (/roman/i.test(format)) return inCase(format, inRoman(number))
  return String(number)
}

const inCase = (format: string, text: string) => (format.startsWith('upper') ? text.toUpperCase() : text)

/** After z, Word continues with aa, bb and so on. */
const inLetters = (number: number) =>
  String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26))

const digits = '零一二三四五六七八九'
const units = ['', '十', '百', '千']

function inChinese(number: number): string {
  if (number > 9999) return String(number)
  return [...String(number)]
    .map((digit, at, { length }) => (digit === '0' ? '零' : digits[Number(digit)]! + units[length - 1 - at]))
    .join('')
    .replace(/零+/g, '零')
    .replace(/(?<=.)零$/, '')
    .replace(/^一十/, '十')
}

const romans = {
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
}

function inRoman(number: number): string {
  let text = ''
  for (const [sign, value] of Object.entries(romans)) for (; number >= value; number -= value) text += sign
  return text
}
