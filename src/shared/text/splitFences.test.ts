import { expect, it } from 'vitest'
import { splitFences } from './splitFences'

const seen = (text: string) =>
  splitFences(text).map((part) =>
    part.kind === 'text' ? part.text : [part.language, part.code, part.isOpen ? 'open' : 'closed'],
  )

it.each<[string, string, unknown[]]>([
  [
    'neighbours',
    '```a\n1\n```\n```b\n2\n```\n',
    [
      ['a', '1', 'closed'],
      ['b', '2', 'closed'],
    ],
  ],
  ['text between', 'x\n```\n1\n\n2\n```\ny', ['x\n', ['', '1\n\n2', 'closed'], 'y']],
  ['a shorter fence inside', '````md\n```js\n1\n```\n````', [['md', '```js\n1\n```', 'closed']]],
  ['one kind in the other', '~~~\n```\n~~~\n好', [['', '```', 'closed'], '好']],
  ['no end', 'x\n```ts\nconst a = `1`\n', ['x\n', ['ts', 'const a = `1`\n', 'open']]],
  ['just begun', '```', [['', '', 'open']]],
  [
    'in a list',
    '1. 先\n   ```sh\n   a\n     b\n   ```\n2. 后',
    ['1. 先\n', ['sh', 'a\n  b', 'closed'], '2. 后'],
  ],
  ['in a quote', '> ```\n> a\n> ```\n', [['', 'a', 'closed']]],
  ['three backquotes within a line', '用 ```a``` 写\n```a``` 也行', ['用 ```a``` 写\n```a``` 也行']],
  ['an empty block', '```\n```\n', [['', '', 'closed']]],
])('separates code from text: %s', (_name, text, parts) => {
  expect(seen(text)).toEqual(parts)
  expect(
    splitFences(text)
      .map((part) => part.text)
      .join(''),
  ).toBe(text)
})
