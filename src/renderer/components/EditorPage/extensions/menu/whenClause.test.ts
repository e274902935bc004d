/*
 * Checks when clauses against the context of a file and of a folder: operators, precedence,
 * unknown names and patterns that must be refused.
 */
import { expect, test } from 'vitest'
import { evaluateWhenClause, explorerContext } from './whenClause'

const file = explorerContext({ kind: 'file', name: 'x.test.py', path: '/w/x.test.py' })
/**
 * The dot in the name must not give the folder an extension.
 */
const folder = explorerContext({ kind: 'folder', name: 'src.d', path: '/w/src.d' })

// `&&` binds tighter than `||`: read from left to right, `resourceScheme ||
// explorerResourceIsFolder && unknown` would be false. A broken pattern fails only its own
// comparison, so `|| resourceScheme` still holds.
test.each([
  [undefined, true],
  ['  ', true],
  ['resourceExtname == .py', true],
  ["resourceExtname == '.py'", true],
  ['resourceLangId==python', true],
  ['resourceLangId != python', false],
  ['explorerResourceIsFolder', false],
  ['!explorerResourceIsFolder', true],
  ['explorerResourceIsFolder == false', false],
  ['!config.unknown', true],
  ['toString', false],
  ['resourceScheme && resourceFilename && explorerResourceIsFolder', false],
  ['resourceScheme || explorerResourceIsFolder && unknown', true],
  ['explorerResourceIsFolder && unknown || resourceScheme == file', true],
  [String.raw`resourceFilename =~ /\.test\.py$/`, true],
  ['resourcePath =~ /^/w/x/', true],
  [String.raw`resourceFilename =~ /^.*(test|spec)\.(?:js|py|tsx?)$/`, true],
  ['resourceFilename =~ /x/i', false],
  ['resourceFilename =~ /(/', false],
  ['resourceFilename =~ /(/ || resourceScheme', true],
  ['(resourceScheme == file)', false],
])('evaluates %s to %s for a file', (clause, holds) => expect(evaluateWhenClause(clause, file)).toBe(holds))

test('a folder has no extension', () => {
  expect(evaluateWhenClause("explorerResourceIsFolder == true && resourceExtname == ''", folder)).toBe(true)
})

test.each(['(a+)+$', '(a|a|b)'.repeat(40) + '$', 'a?'.repeat(40) + 'a'.repeat(40), '.*'.repeat(9) + 'b'])(
  'rejects a pattern that would take too long: %s',
  (pattern) => {
    // The first pattern does match 39 letters, so false shows that it was refused. The others
    // can't match, but trying every path, about 2 to the power of 39 for the second, would take
    // far too long.
    const context = { resourceFilename: 'a'.repeat(39) }
    expect(evaluateWhenClause(`resourceFilename =~ /${pattern}/`, context)).toBe(false)
  },
  1000,
)
