/*
 * Runs one table of transcripts through the stripper twice, as whole text and as a stream cut into
 * pieces of every size, and expects the same result. The stream's state is handed from call to
 * call, and what still waits at the end comes out only with the flush. Two more tests guard
 * against holding back genuine text and against slow handling of long lines.
 */
import { expect, test } from 'vitest'
import {
  flushFabricatedScaffoldStream,
  initialScaffoldStripStreamState,
  stripFabricatedScaffold,
  stripFabricatedScaffoldStream,
} from './scaffold'

const cases: [string, string, string][] = [
  ['a result on its tag line', '好\n[tool_result] {"ok": true}\n完成', '好\n完成'],
  [
    'what follows the JSON on its line stays',
    '[tool_result] {"a": [1, "]}"]} 已读完\n下一步',
    '已读完\n下一步',
  ],
  ['JSON over several lines, two lines below its tag', '[TASK_MODE]\n\n{\n  "a": "x\\"}"\n}\n后文', '\n后文'],
  ['genuine lines between tag and JSON stay', 'User: 继续\n结果如下\n{"a":1}\n完', '结果如下\n完'],
  [
    'a tag without JSON',
    'User: 张三\n第二行\n第三行\n第四行\n{"a":1}',
    'User: 张三\n第二行\n第三行\n第四行\n{"a":1}',
  ],
  ['a tag at the very end', '见下\n[DONE]', '见下\n[DONE]'],
  [
    'links, citations, templates and tasks',
    '[README](a.md) {"a":1}\nUser: 见 {name} 与 [1]\n- [ ] 待办\n[ ] b\nc\n',
    '[README](a.md) {"a":1}\nUser: 见 {name} 与 [1]\n- [ ] 待办\n[ ] b\nc\n',
  ],
  ['several results in a row', 'Assistant:\n[tool_result] {"a":1}\n[tool_result] {"b":2}\n好', '好'],
  [
    'JSON that never ends hides nothing',
    'a\nUser: {"b": 1\n重要的回答\n还有',
    'a\nUser: {"b": 1\n重要的回答\n还有',
  ],
]

test.each(cases)('%s', (_name, text, expected) => {
  expect(stripFabricatedScaffold(text)).toBe(expected)
})

test('a stream shows the same wherever it is cut', () => {
  for (const [name, text, expected] of cases)
    for (let size = 1; size <= text.length; size += 1) {
      // Each size starts with a fresh state; size 1 cuts through every tag, string and escape, and
      // the largest gives the text in one piece.
      let state = initialScaffoldStripStreamState()
      let shown = ''
      for (let at = 0; at < text.length; at += size) {
        const answer = stripFabricatedScaffoldStream(text.slice(at, at + size), state)
        shown += answer.content
        state = answer.state
      }
      expect(shown + flushFabricatedScaffoldStream(state).content, `${name}, pieces of ${size}`).toBe(
        expected,
      )
    }
})

test('genuine text passes at once, not only at the end of its line', () => {
  const first = stripFabricatedScaffoldStream('我先', initialScaffoldStripStreamState())
  expect(first.content).toBe('我先')
  // The line was already let through with its first piece, so a bracket later in it can't begin a
  // tag and need not wait.
  expect(stripFabricatedScaffoldStream('看 [入口', first.state).content).toBe('看 [入口')
})

test('a long line costs no more the longer it gets', () => {
  let state = initialScaffoldStripStreamState()
  const started = performance.now()
  // Half a million characters on one line: scanning it anew with each of the 100,000 pieces would
  // read some 25 billion.
  for (const piece of ['[tool_result] {"text": "', ...Array<string>(100_000).fill('一些内容 '), '"}\n', '完'])
    state = stripFabricatedScaffoldStream(piece, state).state
  expect(performance.now() - started).toBeLessThan(5000)
})
