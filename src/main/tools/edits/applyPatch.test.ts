/*
 * Checks patch application through its public function alone, comparing whole texts. One table
 * lists patches that must apply despite sloppy headers, wrappings or line ends; the other lists
 * patches that must throw, each with a piece of the expected message. A last case runs a large
 * input.
 */
import { expect, test } from 'vitest'
import { applyPatch } from './applyPatch'

/**
 * All six lines differ, so a hunk with a wrong line number still has a single place to go.
 */
const file = 'one\ntwo\nthree\nfour\nfive\nsix\n'

// Rows hold a name, the old text, the patch and the expected text. In the second, the header
// points to index 39, where nothing fits, so the search places the hunk at index 2. Its empty last
// line is dropped because 3 old lines don't equal the declared 9.
test.each<[string, string, string, string]>([
  [
    'two hunks at the lines they name',
    file,
    '--- a/x\n+++ b/x\n@@ -1,2 +1,3 @@\n one\n+one and a half\n two\n@@ -5,2 +6,1 @@\n-five\n six\n',
    'one\none and a half\ntwo\nthree\nfour\nsix\n',
  ],
  [
    'a wrong line number and wrong counts, but one place that fits',
    file,
    '@@ -40,9 +40,9 @@\n three\n-four\n+4\n\n',
    'one\ntwo\nthree\n4\nfive\nsix\n',
  ],
  ['a header without numbers', file, '@@\n-six\n+6\n', 'one\ntwo\nthree\nfour\nfive\n6\n'],
  [
    'a patch in the wrapping of some models',
    file,
    '```\n*** Begin Patch\n*** Update File: x\n@@ five\n-six\n+6\n*** End Patch\n```',
    'one\ntwo\nthree\nfour\nfive\n6\n',
  ],
  ['a blank context line without its blank', 'a\n\nb\n', '@@ -1,3 +1,3 @@\n a\n\n-b\n+c\n', 'a\n\nc\n'],
  ['new lines without context', 'a\nb\n', '@@ -1,0 +2,1 @@\n+x\n', 'a\nx\nb\n'],
  ['an empty file', '', '@@ -0,0 +1,2 @@\n+a\n+b\n', 'a\nb\n'],
  ['Windows line ends', 'a\r\nb\r\nc\r\n', '@@ -2 +2 @@\n-b\n+x\n', 'a\r\nx\r\nc\r\n'],
  ['no final line end stays so', 'a\nb', '@@ -1,2 +1,3 @@\n a\n b\n+c\n', 'a\nb\nc'],
  [
    'a final line end that is added',
    'a\nb',
    '@@ -1,2 +1,2 @@\n a\n-b\n\\ No newline at end of file\n+b\n',
    'a\nb\n',
  ],
  [
    'a final line end that goes',
    'a\nb\n',
    '@@ -1,2 +1,2 @@\n a\n-b\n+b\n\\ No newline at end of file\n',
    'a\nb',
  ],
  [
    'a deleted line that looks like a file header',
    '-- x\ny\n',
    '@@ -1,2 +1,2 @@\n--- x\n+++ x\n y\n',
    '++ x\ny\n',
  ],
])('%s', (_, before, patch, after) => {
  expect(applyPatch(before, patch).text).toBe(after)
})

// The last item is only a part of the message, since `toThrow` looks for a substring; rewording an
// error can break these rows. For the overlap, the first hunk uses up indexes 0 and 1, and the
// second wants to start at 1.
test.each<[string, string, string, string]>([
  ['text that the file lacks', file, '@@ -1,2 +1,2 @@\n one\n-2\n+3\n', '第 1 段与文件内容不符'],
  ['several places', 'a\nb\na\nb\n', '@@ -9 +9 @@\n-a\n+c\n', '2 处匹配'],
  ['a good hunk before a bad one', file, '@@ -1 +1 @@\n-one\n+1\n@@ -2 +2 @@\n-2\n+3\n', '第 2 段'],
  ['hunks that overlap', file, '@@ -1,2 +1,1 @@\n-one\n two\n@@ -2,1 +1,1 @@\n-two\n+2\n', '重叠'],
  [
    'a second file',
    file,
    '--- a/x\n+++ b/x\n@@ -1 +1 @@\n-one\n+1\n--- a/y\n+++ b/y\n@@ -2 +2 @@\n-two\n+2\n',
    '多个文件',
  ],
  ['a new file', '', '--- /dev/null\n+++ b/x\n@@ -0,0 +1 @@\n+a\n', 'file-write'],
  ['half a patch', file, '@@ -1,3 +1,3 @@\n one\n-two\n', '第 1 段不完整'],
  ['a new file in that wrapping', '', '*** Begin Patch\n*** Add File: x\n+a\n', 'file-write'],
  ['a context line that lost its blank', file, '@@ -1,2 +1,2 @@\n one\ntwo\n-three\n', '第 3 行无效'],
  ['no diff at all', file, 'const a = 1\n', '没有任何修改'],
])('refuses %s', (_, before, patch, message) => {
  expect(() => applyPatch(before, patch)).toThrow(message)
})

test('handles a file with very many lines', () => {
  const lines = 'x\n'.repeat(200_000)
  // The bare `@@` gives no position, so the single "a" has to be searched for among 400,001 lines.
  // Comparing with `===` first makes a failure report a boolean instead of a diff of two huge
  // strings.
  expect(applyPatch(`${lines}a\n${lines}`, '@@\n-a\n+b\n').text === `${lines}b\n${lines}`).toBe(true)
})
