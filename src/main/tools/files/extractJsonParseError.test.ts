/*
 * Checks which file, position and kind are read from error texts, and which texts yield nothing.
 */
import { expect, it } from 'vitest'
import { extractJsonParseError } from './extractJsonParseError'

// In 'Unexpected token at position 3 in a.json' the position precedes the name, and only the text
// behind the name is searched for it.
it.each([
  [
    'npm ERR! Invalid package.json: JSON.parse Unexpected token } in JSON at position 42 while parsing near "{ a }"',
    { file: 'package.json', position: 42, kind: 'syntax' },
  ],
  [
    '/p/tsconfig.json: Unexpected end of JSON input at position 7',
    { file: '/p/tsconfig.json', position: 7, kind: 'eof' },
  ],
  [
    'a.json Bad control character in string literal at position 3',
    { file: 'a.json', position: 3, kind: 'control-char' },
  ],
  ['Unexpected token at position 3 in a.json', undefined],
  ['x'.repeat(300_000), undefined],
])('finds the file and position in the output of npm', (text, info) => {
  expect(extractJsonParseError(text)).toEqual(info)
})
