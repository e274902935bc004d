/*
 * Runs each answer through both sides of the module: the calls read from it, and the text left for
 * the user. A call that is read but left in place would show up as raw notation, so each row pins
 * both. Further tables hold text that only looks like a call, and calls that break off. The last
 * test bounds the time for long input full of openings.
 */
import { expect, test } from 'vitest'
import {
  endsInBrokenCall,
  parseJsonToolCallsFromContent,
  repairMangledToolCallEnvelope,
  stripResolvedToolCallBlocks,
} from './toolCalls'

/**
 * A file's text that itself shows a file-delete call in a fence. It is data of the outer call, so
 * reading it as a call would run a deletion the model only wrote about.
 */
const content = '用法：\n```json\n{"tool": "file-delete", "parameters": {"path": "x"}}\n```\nhttp://a.cn'
const write = { name: 'file-write', args: { path: 'README.md', content } }
const read = { name: 'file-read', args: { path: 'a.ts' } }
/**
 * The arguments are JSON text inside JSON, so quotes in the content are escaped twice and the
 * fence sits in a string within a string.
 */
const envelope = JSON.stringify({
  tool_calls: [
    { id: '1', type: 'function', function: { name: write.name, arguments: JSON.stringify(write.args) } },
  ],
})

/** Each answer, the calls in it, and what is left of it for the user. */
const answers: [string, string, unknown[], string][] = [
  [
    'an envelope whose text holds a fenced call',
    `先写说明。\n${envelope}\n等结果`,
    [write],
    '先写说明。\n\n等结果',
  ],
  [
    'a fenced call',
    '读一下\n```json\n{"tool": "file-read", "parameters": {"path": "a.ts"}}\n```',
    [read],
    '读一下',
  ],
  [
    'two calls in a fence',
    '```\n{"name":"file-read","arguments":"{\\"path\\":\\"a.ts\\"}"}\n{"tool":"file-read","path":"a.ts"}\n```',
    [read, read],
    '',
  ],
  ['a fence without end', '读\n```json\n{"tool":"file-read","args":{"path":"a.ts"}}', [read], '读'],
  ['a named call', '准备\n[调用 file-read]： {path: "a.ts"}\n好', [read], '准备\n\n好'],
  ['a list of calls', '[{"name": "file-read", "arguments": {"path": "a.ts"}}]', [read], ''],
  ['a mangled envelope', '{ "_calls" : [{"name":"file-read","arguments":{"path":"a.ts"}}]}', [read], ''],
  [
    'arguments that are no JSON',
    '{"name":"file-read","arguments":"a.ts"}',
    [{ name: 'file-read', args: { raw: 'a.ts' } }],
    '',
  ],
  ['a closing call', '{"name": "task_complete"}', [{ name: 'task_complete', args: {} }], ''],
  [
    'markup, which is no call but not for the user',
    '看\n<｜｜DSML｜｜tool_calls><invoke name="x"><parameter name="p">1</parameter></invoke></｜｜DSML｜｜tool_calls>\n好',
    [],
    '看\n\n好',
  ],
  ['markup left open', '看 <invoke name="x"> 后文', [], '看  后文'],
  [
    'markup at the end, whose text holds markup',
    `写\n<function_calls>\n<invoke name="file-write"><parameter name="path">a.md</parameter>
<parameter name="content">用 </parameter> 结束\n</parameter></invoke>\n<invoke name="file-list"></invoke></function_calls>`,
    [
      { name: 'file-write', args: { path: 'a.md', content: '用 </parameter> 结束\n' } },
      { name: 'file-list', args: {} },
    ],
    '写',
  ],
  [
    'markup with bars',
    '<｜DSML｜tool_calls>\n<｜DSML｜invoke name="file-read">\n<｜DSML｜parameter name="path" string="true">a.ts</｜DSML｜parameter>\n</｜DSML｜invoke>\n</｜DSML｜tool_calls>',
    [read],
    '',
  ],
  [
    'a function with its values on lines of their own',
    '读一下\n<tool_call>\n<function=file-read>\n<parameter=path>\na.ts\n</parameter>\n</function>\n</tool_call>',
    [read],
    '读一下',
  ],
  ['a function with JSON', '<function=file-read>{"path": "a.ts"}</function>', [read], ''],
]

test.each(answers)('%s', (_name, text, calls, rest) => {
  // Reading doesn't repair the envelope by itself, so the test does it first; stripping does it on
  // its own and gets the text as it came.
  expect(parseJsonToolCallsFromContent(repairMangledToolCallEnvelope(text))).toEqual(calls)
  expect(stripResolvedToolCallBlocks(text)).toBe(rest)
})

// A fence that doesn't begin with a bracket is skipped whole, so the object in the ts example is
// never looked at. The cut-off call stops inside a string, whose braces must not count as
// structure.
test.each([
  ['an example in the answer', '配置如下：\n```json\n{"name": "my-app", "version": "1.0.0"}\n```\n完成'],
  ['code', '```ts\nconst call = {"tool": "file-read", "parameters": {"path": "a"}}\n```'],
  ['a call that was cut off', '{"tool": "file-write", "parameters": {"path": "a", "content": "{}'],
  ['markup that is quoted', '写成 `<function=file-read>{"path": "a.ts"}</function>` 即可。'],
  ['a link', '见 [说明](http://a.cn/{id}) 与 if (a) { b[0] = 1 }'],
])('%s is no call and stays', (_name, text) => {
  expect(parseJsonToolCallsFromContent(text)).toEqual([])
  expect(stripResolvedToolCallBlocks(text)).toBe(text)
})

// An open bracket at the end is not enough: the my-app row ends in a lone brace, but no key of a
// call follows it. A complete call, as in the last row, isn't broken either.
test.each([
  ['{"tool_calls": [{"function": {"name": "file-write", "arguments": "{\\"content\\": \\"abc', true],
  ['```json\n{"tool": "file-write", "parameters": {"path": "a", "content": "{}', true],
  ['好\n<invoke name="file-write"><parameter name="content">写到一半', true],
  ['<function=file-read>{"path": "a.ts"', true],
  ['看 <invoke name="x"> 后文', false],
  ['配置 {"name": "my-app", "version": "1.0.0"} 在 {', false],
  ['```json\n{"tool": "file-read", "parameters": {"path": "a.ts"}}\n```', false],
])('%s: whether a call breaks off at its end', (text, isBroken) => {
  expect(endsInBrokenCall(text)).toBe(isBroken)
})

test('a long answer full of open brackets is read in no time', () => {
  const started = performance.now()
  // These are 250,000 characters with 100,000 openings, none closed; the search gives up after 50
  // rather than scanning to the end for each.
  expect(parseJsonToolCallsFromContent('{ a[ '.repeat(50_000))).toEqual([])
  // The first value has no end, which settles the matter at the first tag.
  expect(parseJsonToolCallsFromContent('<invoke name="x"><parameter name="a">'.repeat(50_000))).toEqual([])
  // Here every opening tag is tried, since other text follows it, so a single try must stay cheap.
  expect(parseJsonToolCallsFromContent('<invoke name="x"> a </invoke '.repeat(50_000))).toEqual([])
  expect(performance.now() - started).toBeLessThan(3000)
})
