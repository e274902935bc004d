import { expect, test } from 'vitest'
import { globMatcher } from './glob'

test.each([
  ['*.ts', 'src/deep/a.ts', true],
  ['*.ts', 'src/a.tsx', false],
  ['*.{ts,tsx}', 'src/a.tsx', true],
  ['README.*', 'readme.md', true],
  ['[id].tsx', 'pages/[id].tsx', true],
  ['src/*.ts', 'src/a.ts', true],
  ['src/*.ts', 'src/deep/a.ts', false],
  ['./src/**/*.ts', 'src/a.ts', true],
  ['src/**/*.ts', 'src/very/deep/a.ts', true],
  ['**/test/**', 'a/test', true],
  ['**/test/**', 'a/latest/b', false],
  ['a?c', 'abc', true],
  ['生成*', 'src/生成物', true],
])('%s on %s: %s', (pattern, path, expected) => {
  expect(globMatcher(pattern)(path)).toBe(expected)
})

test('matches a malicious pattern quickly', () => {
  const started = performance.now()
  expect(globMatcher('*a'.repeat(60) + 'b')('a'.repeat(250))).toBe(false)
  expect(performance.now() - started).toBeLessThan(500)
  expect(() => globMatcher('{a,b}'.repeat(40))).toThrow('花括号')
})
