import { expect, it } from 'vitest'
import { jsonBytes } from './jsonBytes'

it.each([
  {},
  { id: '一', none: undefined, empty: Object.freeze([]), plain: [1, { a: undefined }] },
  { messages: Object.freeze([{ text: '你好' }]) },
  { '"': 1, messages: Object.freeze([{ a: 1 }, { b: [2] }]), last: null, calls: Object.freeze([{ c: 3 }]) },
])('writes %j as JSON, with and without cached entries', (record) => {
  const text = JSON.stringify(record)
  expect([jsonBytes(record).toString(), jsonBytes(record).toString()]).toEqual([text, text])
})
