/*
 * Checks text against fixed bytes in both directions, then the two kinds of refusal: `encodeAs`
 * throws an error, while `decodeAs` returns undefined.
 */
import { expect, it, test } from 'vitest'
import type { TextEncoding } from '../../../shared/text/encodings'
import { decodeAs, encodeAs } from './chosenEncoding'

test.each<[TextEncoding, text: string, hex: string]>([
  ['Big5', '價格 10', 'bbf9aee6203130'],
  ['Big5', '十月', 'a451a4eb'],
  ['Shift JIS', '値段ｱ\\', '926c9269b15c'],
  ['Shift JIS', '\x1a', '1a'],
  ['GB 2312', '价格', 'bcdbb8f1'],
  ['GBK', '價格', '8372b8f1'],
  ['ISO 8859-1', 'café', '636166e9'],
  ['Windows 1252', '5 €', '352080'],
  ['UTF-16 BE', '价', 'feff4ef7'],
  ['UTF-8 with BOM', '价', 'efbbbfe4bbb7'],
])('%s: %s is %s', (encoding, text, hex) => {
  expect(encodeAs(text, encoding).toString('hex')).toBe(hex)
  expect(decodeAs(Buffer.from(hex, 'hex'), encoding)).toBe(text)
})

test.each<[TextEncoding, string]>([
  ['Big5', '價한'],
  ['GB 2312', '價☑'],
  ['GBK', '😀'],
  ['ISO 8859-1', '5 €'],
  ['Shift JIS', '们'],
])('%s refuses %s, and names the characters', (encoding, text) => {
  // Spreading splits by code point, so 😀 stays whole instead of leaving half a surrogate pair.
  const missing = [...text].at(-1)!
  expect(() => encodeAs(`a${text}`, encoding)).toThrow(missing)
})

it('does not read bytes that mean nothing in an encoding', () => {
  expect(decodeAs(Buffer.from('价格：10'), 'Big5')).toBeUndefined()
  expect(decodeAs(Buffer.from('ff41', 'hex'), 'UTF-8')).toBeUndefined()
  // 8372 is 價 in GBK, but the two-byte codes of the GB 2312 table start at a1, so 83 leads
  // nowhere.
  expect(decodeAs(Buffer.from('8372', 'hex'), 'GB 2312')).toBeUndefined()
})
