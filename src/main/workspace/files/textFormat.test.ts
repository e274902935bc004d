/*
 * Checks that encodeText and decodeText undo each other in every supported encoding, and that
 * incompletely decodable bytes give text without a format.
 */
import { expect, it } from 'vitest'
import { decodeText, encodeText } from './textFormat'

const text = '第一行 one\r\n第二行 ö€😀\n最后'
const gbk = '姓名,年龄\r\n张三,30\r\n'

it.each([
  ['UTF-8', false, text],
  ['UTF-8', true, text],
  ['UTF-16', true, text],
  ['UTF-16 BE', true, text],
  ['GBK', false, gbk],
  ['GBK', false, '😀你好'],
] as const)(
  'reads %s (byte-order mark: %s), and writes another text in it',
  (encoding, hasByteOrderMark, text) => {
    const format = { encoding, hasByteOrderMark }
    const bytes = encodeText(text, format)
    expect(decodeText(bytes)).toEqual({ text, format })
    // The longer text must still be detected as the same encoding.
    expect(decodeText(encodeText(`${text}李四`, format))).toEqual({ text: `${text}李四`, format })
  },
)

// Ten UTF-8 bytes are three characters of three bytes and one byte of the fourth. In GBK the first
// line takes eleven bytes, so the twelfth is half of 张.
it.each<[string, number[], string]>([
  ['Latin-1', [0x67, 0x72, 0xfc, 0x6e], 'gr\uFFFDn'],
  ['UTF-16 that ends in half a character', [0xff, 0xfe, 0x61, 0x00, 0x62], 'a\uFFFD'],
  ['UTF-8 cut short', [...Buffer.from('张三李四').subarray(0, 10)], '张三李\uFFFD'],
  [
    'GBK cut short',
    [...encodeText(gbk, { encoding: 'GBK', hasByteOrderMark: false }).subarray(0, 12)],
    '姓名,年龄\r\n\uFFFD',
  ],
])('returns no format if the bytes cannot be decoded completely: %s', (_, bytes, text) => {
  expect(decodeText(Uint8Array.from(bytes))).toEqual({ text })
})
