/*
 * Checks how new code takes the place of a declaration inside a larger text, with the indents,
 * comments, keywords and punctuation around it. A case marks the old range inside the source text
 * itself, and `replaced` turns the marks into offsets before it calls `replaceDeclaration`. The
 * table then compares the whole resulting text, so a change outside the marked range also fails a
 * case.
 */
import { expect, it } from 'vitest'
import { replaceDeclaration } from './replaceDeclaration'

/** Replaces the code between « and », which is the range that a language server returns. */
const replaced = (marked: string, fresh: string) => {
  // Nothing is removed before «, so its index is also the start in the text without marks. The
  // index of » is one too high there, because « stood before it. In `export const «f = 1»` the
  // marks are at 13 and 19, which gives the range 13 to 18, the five characters `f = 1`.
  const start = marked.indexOf('«')
  // Both marks are removed wherever they occur, so a case needs exactly one pair and can't use
  // these characters as code.
  const text = marked.replace(/[«»]/g, '')
  return replaceDeclaration(text, { start, end: marked.indexOf('»') - 1 }, fresh).text
}

// A row holds the title, the marked text, the new code and the expected text. Indentation is
// judged by the new code: a last line `}` without indent means that it was written alone, so the
// following lines get the old indent, while `  }` shows that they already have it. A blank line
// between a comment and the declaration makes the comment belong to something else, so it stays.
// The YAML range runs on to the next key, and only its trimmed part `b: 1` is replaced.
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
  [
    'a Python method that ends with a bracket',
    'class A:\n    «def m(self):\n        go(\n            1,\n        )»\n',
    'def m(self):\n    go(\n        2,\n    )',
    'class A:\n    def m(self):\n        go(\n            2,\n        )\n',
  ],
  [
    'a decorated Python method as it stands',
    'class A:\n    «@a\n    def m(self):\n        return 1»\n',
    '@a\n    def m(self):\n        return [\n        ]',
    'class A:\n    @a\n    def m(self):\n        return [\n        ]\n',
  ],
  [
    'a private method, but not the fields above',
    'class A {\n  #a = 0\n  «#m() {}»\n}',
    '#m() {\n  go()\n}',
    'class A {\n  #a = 0\n  #m() {\n    go()\n  }\n}',
  ],
  [
    'a function with what it is assigned to',
    'app.all = «function all() {}»;\nb()',
    'app.all = function all(path) {\n  go()\n};',
    'app.all = function all(path) {\n  go()\n};\nb()',
  ],
  [
    'a callback with its call',
    "  on('end', «function done() {}», 1);\n",
    "on('end', function done() { go() }, 1);",
    "  on('end', function done() { go() }, 1);\n",
  ],
  [
    'no decorators that were left out',
    "class A {\r\n  «@Get(f(')'))\r\n  @Log\r\n  m() {}»\r\n}",
    '/** New. */\nm() { 1 }',
    "class A {\r\n  /** New. */\r\n  @Get(f(')'))\r\n  @Log\r\n  m() { 1 }\r\n}",
  ],
  ['a decorator', '«@old\ndef m(): pass»\n', '@new\ndef m(): pass', '@new\ndef m(): pass\n'],
  ['no export that was left out', 'export const «f = 1»\n', 'const f = 2', 'export const f = 2\n'],
  ['a key of YAML that reaches to the next one', 'a:\n  «b: 1\n  »c: 2\n', 'b: 2', 'a:\n  b: 2\n  c: 2\n'],
  ['it with nothing', 'a()\n«export function f() {}»\nb()', '', 'a()\n\nb()'],
])('replaces %s', (_, before, fresh, after) => expect(replaced(before, fresh)).toBe(after))
