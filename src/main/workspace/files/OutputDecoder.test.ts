/*
 * Checks that lines of mixed encodings give the same text however their bytes are split, and that
 * an unfinished line can be returned at once.
 */
import { expect, it } from 'vitest'
import { encodeText } from './textFormat'
import { OutputDecoder } from './OutputDecoder'

const gbk = (text: string) => encodeText(text, { encoding: 'GBK', hasByteOrderMark: false })

function decode(bytes: Uint8Array, pieceLength: number): string {
  const decoder = new OutputDecoder()
  let text = ''
  for (let at = 0; at < bytes.length; at += pieceLength)
    text += decoder.write(bytes.subarray(at, at + pieceLength))
  return text + decoder.end()
}

it.each([1, 2, 5, 1000])(
  'decodes lines in UTF-8 and GBK that arrive in pieces of %i bytes',
  (pieceLength) => {
    // The last line is GBK without a newline, so `write` holds it back and only `end` returns it.
    const output = Buffer.concat([
      Buffer.from('读取 é 😀\n'),
      gbk('+价格：两百元 ✅\r\n'),
      Buffer.from('完成\n'),
      gbk('镕囍𠮷\n作者：'),
    ])
    expect(decode(output, pieceLength)).toBe('读取 é 😀\n+价格：两百元 ✅\r\n完成\n镕囍𠮷\n作者：')
  },
)

it('returns a prompt without waiting for the end of its line', () => {
  // All 12 bytes are complete UTF-8 characters, so none has to wait.
  expect(new OutputDecoder().write(Buffer.from('继续吗？'))).toBe('继续吗？')
})
