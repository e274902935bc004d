import type { JsonRecord } from '../../../shared/record'

const written = new WeakMap<object, Buffer>()

/**
 * The JSON of a record, on one line. The entries of its frozen lists never change: each is turned into bytes once,
 * however often the record is written.
 */
export function jsonBytes(record: JsonRecord): Buffer {
  const fields = Object.entries(record).flatMap(([name, value]) => {
    const mark = `,${JSON.stringify(name)}:`
    if (isLasting(value)) return [Buffer.from(`${mark}[`), ...afterFirstComma(value.map(entryBytes)), end]
    const text = JSON.stringify(value) as string | undefined
    return text === undefined ? [] : Buffer.from(mark + text)
  })
  return Buffer.concat([Buffer.from('{'), ...afterFirstComma(fields), Buffer.from('}\n')])
}

const end = Buffer.from(']')

function isLasting(value: unknown): value is object[] {
  return Array.isArray(value) && value.length > 0 && Object.isFrozen(value)
}

function entryBytes(entry: object): Buffer {
  const known = written.get(entry)
  if (known) return known
  const bytes = Buffer.from(`,${JSON.stringify(entry)}`)
  written.set(entry, bytes)
  return bytes
}

const afterFirstComma = ([first, ...others]: Buffer[]) => (first ? [first.subarray(1), ...others] : [])
