import type { Cell } from '../readCell'

export interface Amount {
  value: number
  /** The unit of the number, such as "元" or "台". */
  unit: string
  /** Whether the text is clearly an amount of money, a percentage or a large number. */
  isMoney: boolean
  /** The number format that shows the number as it was written. */
  format?: string
}

const currency = String.raw`[¥￥$€£]|RMB|CNY|USD|EUR|GBP|HKD|JPY|US\$|HK\$|人民币`
const number = String.raw`(?:[1-9]\d{0,2}(?:,\d{3})+|0|[1-9]\d{0,14})(?:\.(\d+))?`

/** Matches numbers with a currency or unit. Texts such as "007", long ids and dates don't match. */
const amount = new RegExp(
  String.raw`^([-+−]?)(${currency})?\s*(-?)(${number})\s*(%|[\u4e00-\u9fff]{1,3}|[A-Za-z]{1,3}|[㎡℃])?$`,
  'i',
)
/** Characters after a number that make it a date, time or rank instead of an amount. */
const notAnAmount = /^(?:年|月|日|号|时|点|分|周|级|期|班|楼|层|室|届|岁|[年月日号].*|st|nd|rd|th|am|pm)$/i

/** Multipliers: "12万" is 120,000. */
const scales: Record<string, number> = { 万: 1e4, 百万: 1e6, 千万: 1e7, 亿: 1e8 }

export function parseAmount({ value }: Pick<Cell, 'value'>): Amount | undefined {
  if (typeof value !== 'string') return undefined
  const [, sign, before = '', minus, digits, decimals = '', unitAfter = ''] = amount.exec(value.trim()) ?? []
  if (digits === undefined || notAnAmount.test(unitAfter)) return undefined
  const [, scale = '', after = ''] = /^(百万|千万|万|亿)?(.*)$/.exec(unitAfter) ?? []
  const factor = sign === '-' || sign === '−' || minus ? -1 : 1
  const plain = Number((factor * Number(digits.replaceAll(',', '')) * (scales[scale] ?? 1)).toPrecision(15))
  const places = decimals && !scale ? `.${'0'.repeat(decimals.length)}` : ''
  const pattern = `${digits.includes(',') || scale ? '#,##0' : '0'}${places}`
  if (after === '%')
    return { value: Number((plain / 100).toPrecision(15)), unit: '', isMoney: true, format: `0${places}%` }
  const unit = `${before}${after}`.replace(/[¥￥]|RMB|CNY|人民币/i, '元').replace('元元', '元')
  const mark = before.length > 1 ? `"${before} "` : before.replace('￥', '¥')
  const format = `${mark}${pattern}${after && `"${after}"`}`
  const isMoney = Boolean(before) || /元$/.test(after) || (digits.includes(',') && !after)
  return { value: plain, unit, isMoney, format: format === '0' ? undefined : format }
}
