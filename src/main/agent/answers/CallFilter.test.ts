/*
 * Streams sample answers in pieces through `CallFilter` and compares what comes out at once with
 * what `end` releases. The samples in `calls` must be withheld while nothing follows them; those
 * in `texts` merely resemble calls and must come out whole. Both run through `show` with seeded
 * cuts, so that a marker is split at many places. The remaining cases feed a filter by hand, where
 * it matters which `add` returns which text.
 */
import { expect, it } from 'vitest'
import { CallFilter } from './CallFilter'

/**
 * Holds a fence, a call, tags and closing brackets, none of which may be taken for the end of the
 * call that carries them.
 */
const content = '用法：\n```json\n{"tool": "file-delete", "parameters": {"path": "x"}}\n```\n<b>]}</b>'
const args = JSON.stringify({ path: 'README.md', content })
const envelope = JSON.stringify({
  tool_calls: [{ id: '1', type: 'function', function: { name: 'file-write', arguments: args } }],
})
const invoke = `<invoke name="file-write">\n<parameter name="path">a.md</parameter>\n<parameter name="content">${content} 用 </parameter> 结束</parameter>\n</invoke>`

/** Calls as models write them at the end of an answer. */
const calls: Record<string, string> = {
  'an envelope': envelope,
  'a mangled envelope': '{ "_calls" : [{"name":"file-read","arguments":{"path":"a.ts"}}]}',
  'a fenced envelope': `\`\`\`json\n${envelope}\n\`\`\``,
  'two fenced envelopes': `\`\`\`\n${envelope}\n\`\`\`\n\n\`\`\`json\n${envelope}\n\`\`\``,
  'two calls': `{"tool": "file-write", "parameters": ${args}}\n{"tool": "file-read", "path": "a.ts"}`,
  'a list of calls': `[{"name": "file-write", "arguments": ${args}}]`,
  'markup in a wrapper': `<function_calls>\n${invoke}\n${invoke}\n</function_calls>`,
  'markup with a prefix': invoke.replace(/<(\/?)(invoke|param)/g, '<$1x:$2'),
  'markup with bars': invoke.replace(/<(\/?)(invoke|param)/g, '<$1｜DSML｜$2'),
  'markup with bars and no bracket':
    '｜｜DSML｜｜invoke name="file-read">\n｜｜DSML｜｜parameter name="path">a.ts</｜｜DSML｜｜parameter>\n</｜｜DSML｜｜invoke>',
  'JSON in markup': `<tool_call>\n{"name": "file-write", "arguments": ${args}}\n</tool_call>`,
  'JSON and markup in one line': `<tool_call>{"name": "file-write", "arguments": ${args}}</tool_call>`,
  'a function with JSON': '<function=file-read>{"path": "a.ts"}</function>',
  'pairs of tags': `<tool_call>file-read\n<arg_key>path</arg_key>\n<arg_value>${content}</arg_value>\n</tool_call>`,
  'special tokens': `<|tool_calls_section_begin|><|tool_call_begin|>functions.a:0<|tool_call_argument_begin|>${args}<|tool_call_end|>`,
  'a recipient': `<|channel|>commentary to=functions.a <|constrain|>json<|message|>${args}<|call|>`,
}

/**
 * The object in the first fence starts with `name`, which hints at a call in bare JSON but not in
 * a fence. A final `< b` could still become a tag, so it comes out only with `end`.
 */
const texts = [
  '见 [说明](http://a.cn/{id})、[1] 与 `a` | b，若 a < b 则 \\frac{a}{b}。',
  '- [ ] 待办\n\n| 列 | 值 |\n|---|---|\n| <b>粗</b> | {x} |',
  '配置如下：\n```json\n{"name": "my-app", "version": "1.0.0", "scripts": {"a": "b"}}\n```\n完成',
  '```ts\nconst call = {"tool": "file-read", "parameters": {"path": "a"}}\nif (a < b) {\n}\n```\n如上。',
  '数据：\n[{"id": 1, "name": "张三"}, {"id": 2, "name": "李四"}]',
  '只要 a < b',
  '写成 `<function=file-read>` 即可。\n\n调用方式不变，函数 f() { return 1 }',
]

/**
 * Streams an answer through the filter. Returns the text shown while streaming, and the text released at the end, when
 * the first `length` characters are not part of a call.
 */
function show(answer: string, cuts: (at: number) => number, length = answer.length): [string, string] {
  const filter = new CallFilter()
  let shown = ''
  // Cuts must be at least 1, or the loop would not advance; `slice` clamps a last cut beyond the
  // end.
  for (let at = 0; at < answer.length;) {
    const end = at + cuts(at)
    shown += filter.add(answer.slice(at, end))
    at = end
  }
  return [shown, filter.end(length)]
}

/** Returns piece lengths from a seeded generator, so that each run cuts the answer in the same places. */
function randomCuts(seed: number): () => number {
  let state = seed
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    // Seeds divisible by 3 give pieces of 1 to 4 characters, the others 1 to 60. Seed 1 first
    // yields the state 1103527590, whose remainder by 60 is 30, hence 31 characters.
    return 1 + (state % (seed % 3 === 0 ? 4 : 60))
  }
}

it.each(Object.entries(calls))('%s is held back until the end, wherever the stream is cut', (_, call) => {
  // The line break matters: bare JSON and fences are taken for calls only at the start of a line.
  const before = '我先看一下。\n'
  for (let seed = 1; seed <= 40; seed++) {
    expect(show(before + call, randomCuts(seed), before.length)).toEqual([before, ''])
    expect(show(before + call, randomCuts(seed)).join('')).toBe(before + call) // quoted calls are shown in the end
  }
})

it('shows a quoted call as soon as other text follows it', () => {
  const filter = new CallFilter()
  const quoted = `\`\`\`json\n${envelope}\n\`\`\``
  expect(filter.add(`这样写：\n${quoted}`)).toBe('这样写：\n')
  expect(filter.add('\n\n然后等结果。')).toBe(`${quoted}\n\n然后等结果。`)
})

it.each(texts)('text without calls is shown unchanged: %s', (text) => {
  for (let seed = 1; seed <= 40; seed++) expect(show(text, randomCuts(seed)).join('')).toBe(text)
})

it('shows plain text and data immediately', () => {
  const filter = new CallFilter()
  expect(filter.add('我先')).toBe('我先')
  expect(filter.add('看 [入口')).toBe('看 [入口')
  expect(filter.add('\n```json\n{"rows": [')).toBe('\n```json\n{"rows": [')
})

it('the time for each piece does not grow with the length of a call', () => {
  const started = performance.now()
  // The first two heads keep the filter holding; the third is no call, so its pieces take the path
  // for plain text.
  for (const head of ['<invoke name="a"><parameter name="b">', '{"tool": "a", "args": {"b": "', '{ a[ ']) {
    const filter = new CallFilter()
    filter.add(head)
    for (let piece = 0; piece < 100_000; piece++) filter.add('一些 <b> 内容 ')
    filter.end(0)
  }
  // A million characters follow each head, so rescanning the held text for every piece would take
  // quadratic time.
  expect(performance.now() - started).toBeLessThan(5000)
})
