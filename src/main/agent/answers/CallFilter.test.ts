import { expect, it } from 'vitest'
import { CallFilter } from './CallFilter'

const content = '用法：\n```json\n{"tool": "file-delete", "parameters": {"path": "x"}}\n```\n<b>]}</b>'
const args = JSON.stringify({ path: 'README.md', content })
const envelope = JSON.stringify({
  tool_calls: [{ id: '1', type: 'function', function: { name: 'file-write', arguments: args } }],
})
const invoke = `<invoke name="file-write">\n<parameter name="path">a.md</parameter>\n<parameter name="content">${content} 用 </parameter> 结束</parameter>\n</invoke>`

/** Calls as models write them, each alone. */
const calls: Record<string, string> = {
  'an envelope': envelope,
  'a mangled envelope': '{ "_calls" : [{"name":"file-read","arguments":{"path":"a.ts"}}]}',
  'a fenced envelope': `\`\`\`json\n${envelope}\n\`\`\``,
  'two calls in a fence':
    '```\n{"name":"file-read","arguments":"{\\"path\\":\\"a.ts\\"}"}\n{"tool":"file-read","path":"a.ts"}\n```',
  'a bare call': `{"tool": "file-write", "parameters": ${args}}`,
  'a call with its reason first': `{"thought": "先写 {说明}", "tool": "file-write", "args": ${args}}`,
  'a list of calls': `[{"name": "file-write", "arguments": ${args}}]`,
  'a named call': '[调用 file-read]： {path: "a.ts"}',
  'markup in a wrapper': `<function_calls>\n${invoke}\n${invoke}\n</function_calls>`,
  'markup with a prefix': invoke.replace(/<(\/?)(invoke|param)/g, '<$1x:$2'),
  'markup with bars': invoke.replace(/<(\/?)(invoke|param)/g, '<$1｜DSML｜$2'),
  'markup with bars and no bracket':
    '｜｜DSML｜｜invoke name="file-read">\n｜｜DSML｜｜parameter name="path">a.ts</｜｜DSML｜｜parameter>\n</｜｜DSML｜｜invoke>',
  'JSON in markup': `<tool_call>\n{"name": "file-write", "arguments": ${args}}\n</tool_call>`,
  'a function with its values on lines of their own':
    '<tool_call>\n<function=file-read>\n<parameter=path>\na.ts\n</parameter>\n</function>\n</tool_call>',
  'a function with JSON': '<function=file-read>{"path": "a.ts"}</function>',
}

/** What is no call, though it looks like one at first. */
const texts = [
  '见 [说明](http://a.cn/{id})、[1] 与 `a` | b，若 a < b 则 \\frac{a}{b}。',
  '- [ ] 待办\n\n| 列 | 值 |\n|---|---|\n| <b>粗</b> | {x} |',
  '配置如下：\n```json\n{"name": "my-app", "version": "1.0.0", "scripts": {"a": "b"}}\n```\n完成',
  '```ts\nconst call = {"tool": "file-read", "parameters": {"path": "a"}}\nif (a < b) {\n}\n```\n如上。',
  '请求写成：\n```json\n{"name": "get_weather", "arguments": {"city": "北京"}}\n```',
  '数据：[{"id": 1, "name": "张三"}, {"id": 2, "name": "李四"}]',
  '| 品名 | 价格 |\n|---|---|\n| 苹果 | 12',
  '只要 a < b',
  '写成 `<function=file-read>` 即可。\n\n调用方式不变，函数 f() { return 1 }',
]

function show(answer: string, cuts: (at: number) => number): string {
  const filter = new CallFilter((name) => name.startsWith('file-'))
  let shown = ''
  for (let at = 0; at < answer.length;) {
    const end = at + cuts(at)
    shown += filter.add(answer.slice(at, end))
    at = end
  }
  return shown + filter.end()
}

/** The same sequence in each run. */
function randomCuts(seed: number): () => number {
  let state = seed
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return 1 + (state % (seed % 3 === 0 ? 4 : 60))
  }
}

it.each(Object.entries(calls))('%s is never shown, wherever the stream is cut', (_, call) => {
  for (let seed = 1; seed <= 40; seed++) {
    expect(show(`我先看一下。\n${call}`, randomCuts(seed))).toBe('我先看一下。')
    expect(show(`${call}\n\n完成了。`, randomCuts(seed)).trim()).toBe('完成了。')
  }
})

it.each(Object.entries(calls))('%s that breaks off anywhere leaves no scrap', (name, call) => {
  const start = name === 'a call with its reason first' ? call.indexOf('args') : 0 // a reason alone may be data
  for (let end = start; end < call.length; end++)
    expect(show(`我先看一下。\n${call.slice(0, end)}`, () => 7).replace('我先看一下。', '')).toMatch(
      /^\s*(?:`{0,3}\w*\s*|\[?调?)$/,
    )
})

it.each(texts)('a text stays as it is: %s', (text) => {
  for (let seed = 1; seed <= 40; seed++) expect(show(text, randomCuts(seed))).toBe(text)
})

it('words come at once, and long data as soon as it can be no call', () => {
  const filter = new CallFilter((name) => name.startsWith('file-'))
  expect(filter.add('我先')).toBe('我先')
  expect(filter.add('看 [入口')).toBe('看 [入口')
  expect(filter.add('\n```json\n{"rows": [')).toBe('\n```json\n{"rows": [')
  expect(filter.add('{"tool": 1},')).toBe('{"tool": 1},')
})

it('a long call costs no more the longer it gets', () => {
  const started = performance.now()
  for (const head of ['<invoke name="a"><parameter name="b">', '{"tool": "a", "args": {"b": "', '{ a[ ']) {
    const filter = new CallFilter((name) => name.startsWith('file-'))
    filter.add(head)
    for (let piece = 0; piece < 100_000; piece++) filter.add('一些 <b> 内容 ')
    filter.end()
  }
  expect(performance.now() - started).toBeLessThan(5000)
})
