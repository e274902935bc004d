/*
 * Checks that an object cut off anywhere still yields the fields completed before the cut.
 */
import { expect, it } from 'vitest'
import { parseCutRecord } from './parseCutRecord'

it('reads the complete fields of an object that was cut off at any position', () => {
  const value = { success: true, total: 12, matches: ['a "b" {', 'c\\'], more: { content: '第一行\n第二行' } }
  const text = JSON.stringify(value, null, 2)
  // Starts at 1, because the opening bracket alone must already give a record.
  for (let length = 1; length <= text.length; length++) {
    const read = parseCutRecord(text.slice(0, length))
    expect(read, text.slice(0, length)).toBeDefined()
    // Once the next key has begun, the field before it is complete.
    if (length > text.indexOf('"total"')) expect(read).toMatchObject({ success: true })
    if (length > text.indexOf('"more"')) expect(read).toMatchObject({ total: 12, matches: value.matches })
  }
  expect(parseCutRecord(text)).toEqual(value)
  expect(parseCutRecord('没有找到')).toBeUndefined()
})
