/*
 * Runs a table of small sources through replaceDeclaration, with the old declaration marked inside
 * each source. The rows differ in what the new code brings along: its own indents, the words
 * before a variable, a trailing comma, a comment above, or line ends unlike those of the file.
 */
import { expect, it } from 'vitest'
import { replaceDeclaration } from './replaceDeclaration'

/** The old text has the place that the server names between « and ». */
const replaced = (marked: string, fresh: string) => {
  // The range must fit the text without its marks. Removing « moves everything behind it back by
  // one, so the end is the place of » minus one: in 'export const «f = () => 1»' the marks stand
  // at 13 and 25, which gives 13 to 24.
  const start = marked.indexOf('«')
  const text = marked.replace(/[«»]/g, '')
  return replaceDeclaration(text, { start, end: marked.indexOf('»') - 1 }, fresh)
}

// A row holds its title, the marked old text, the new code and the expected text. In the first two
// rows the closing brace decides: at column 0 the later lines move in by two spaces, at two spaces
// they stay.
it.each([
  [
    'a method written as if it stood alone',
    'class A {\n  «m() {\n    old()\n  }»\n}\n',
    'm() {\n  if (x) {\n\n    fresh()\n  }\n}\n',
    'class A {\n  m() {\n    if (x) {\n\n      fresh()\n    }\n  }\n}\n',
  ],
  [
    'one written as it stands, without its first indent',
    'class A {\n  «m() {\n    old()\n  }»\n}\n',
    'm() {\n    fresh()\n  }',
    'class A {\n  m() {\n    fresh()\n  }\n}\n',
  ],
  [
    'one written with all its indents, into Windows line ends',
    'class A {\r\n  «m() {\r\n  }»\r\n}\r\n',
    '\n  m() {\n    fresh()\n  }\n',
    'class A {\r\n  m() {\r\n    fresh()\r\n  }\r\n}\r\n',
  ],
  [
    'a Python method that stood alone',
    'class A:\n    «def m(self):\n        return 1»\n',
    'def m(self):\n    return 2',
    'class A:\n    def m(self):\n        return 2\n',
  ],
  [
    'a Python method as it stands',
    'class A:\n    «def m(self):\n        return 1»\n',
    'def m(self):\n        return 2',
    'class A:\n    def m(self):\n        return 2\n',
  ],
  [
    'a variable with the words before it',
    'export const «f = () => 1»;\nnext()',
    'export const f = () => 2;',
    'export const f = () => 2;\nnext()',
  ],
  ['a variable without them', 'export const «f = () => 1»\n', 'f = () => 2', 'export const f = () => 2\n'],
  [
    'a member with its comma',
    'x = {\n  «a: () => 1»,\n  b,\n}',
    'a: () => 2,',
    'x = {\n  a: () => 2,\n  b,\n}',
  ],
  [
    'a comment that comes anew',
    '/* licence */\n\n/**\n * Old.\n */\n«function f() {}»\n',
    '/** New. */\nfunction f() {}',
    '/* licence */\n\n/** New. */\nfunction f() {}\n',
  ],
  [
    'comment lines',
    'a() // stays\n  // one\n  // two\n  «f() {}»',
    '// new\nf() {}',
    'a() // stays\n  // new\n  f() {}',
  ],
  [
    'no comment of something else',
    '/* licence */\n\n«f() {}»',
    '/* new */\nf() {}',
    '/* licence */\n\n/* new */\nf() {}',
  ],
  ['nor one that no new one replaces', '/** Old. */\n«f() {}»', 'f() { 1 }', '/** Old. */\nf() { 1 }'],
])('replaces %s', (_, before, fresh, after) => expect(replaced(before, fresh)).toBe(after))
