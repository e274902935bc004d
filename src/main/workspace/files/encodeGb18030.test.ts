/*
 * Checks four known codes, then whether the platform's own decoder can read back what was encoded.
 */
import { expect, it } from 'vitest'
import { encodeGb18030 } from './encodeGb18030'

it.each([
  ['姓名,1\n', 'd0d5c3fb2c310a'],
  ['€', 'a2e3'],
  ['ö', '81308b32'],
  ['😀', '9439fc36'],
])('encodes %j', (text, bytes) => {
  expect(encodeGb18030(text).toString('hex')).toBe(bytes)
})

it('encodes every character so that it can be decoded again', () => {
  let all = ''
  // Skips surrogates, which are no characters by themselves, and the private-use range up to
  // U+F8FF.
  for (let point = 0; point < 0x20_000; point++)
    if (point < 0xd800 || point > 0xf8ff) all += String.fromCodePoint(point)
  const read = new TextDecoder('gb18030').decode(encodeGb18030(all))
  const found = new Set(read)
  expect([...all].filter((character) => !found.has(character))).toEqual([])
})
