/*
 * Checks which tool calls are recovered from the text of a model's answer and which are left alone
 * as quotation. A table pairs notations in JSON, markup and special tokens with the calls expected
 * from them, and one shared test puts its entries through both modes of `writtenCalls`. Further
 * tests cover look-alikes, calls that break off, and long malformed text. An empty `calls` list
 * means that a call broke off, `undefined` that there is none.
 */
import { expect, test } from 'vitest'
import { writtenCalls } from './writtenCalls'

/**
 * The text to be written itself holds a fenced call, so a reader that searched inside argument
 * values would find a `file-delete` that nobody requested.
 */
const content = '用法：\n```json\n{"tool": "file-delete", "parameters": {"path": "x"}}\n```\nhttp://a.cn'
const write = { name: 'file-write', args: { path: 'README.md', content } }
const read = { name: 'file-read', args: { path: 'a.ts' } }
const bareRead = '{"tool": "file-read", "parameters": {"path": "a.ts"}}'
/**
 * `arguments` is JSON text inside JSON, so the line breaks of `content` are escaped and the inner
 * fences never begin a line.
 */
const envelope = JSON.stringify({
  tool_calls: [
    { id: '1', type: 'function', function: { name: write.name, arguments: JSON.stringify(write.args) } },
  ],
})
const fenced = (code: string, language = 'json') => `\`\`\`${language}\n${code}\n\`\`\``

/** Each entry: a name, the text before the calls, the text with the calls, and the calls expected from it. */
const answers: [string, string, string, unknown[]][] = [
  ['an envelope whose text holds a fenced call', '先写说明。', envelope, [write]],
  ['a fenced envelope', '先写说明。', fenced(envelope), [write]],
  ['two fenced envelopes', '', `${fenced(envelope, '')}\n\n${fenced(envelope)}\n`, [write, write]],
  ['a fence without end', '读', `\`\`\`json\n${envelope}`, [write]],
  ['calls by themselves', '读', `${bareRead}\n{"tool":"file-read","path":"a.ts"}`, [read, read]],
  ['a list of calls', '', '[{"name": "file-read", "arguments": {"path": "a.ts"}}]', [read]],
  ['a mangled envelope', '', '{ "_calls" : [{"name":"file-read","arguments":{"path":"a.ts"}}]}', [read]],
  [
    'arguments that are no JSON',
    '',
    '{"name":"file-read","arguments":"a.ts"}',
    [{ name: 'file-read', args: { raw: 'a.ts' } }],
  ],
  ['a closing call', '好了', '{"name": "task_complete"}', [{ name: 'task_complete', args: {} }]],
  ['JSON in markup', '读', `<tool_call>\n${bareRead}\n</tool_call>`, [read]],
  ['JSON and markup in one line', '读', `<tool_call>${bareRead}</tool_call>`, [read]],
  [
    'markup whose text holds markup',
    '写',
    `<function_calls>\n<invoke name="file-write"><parameter name="path">a.md</parameter>
<parameter name="content">用 </parameter> 结束\n\`\`\`</parameter></invoke>\n<invoke name="file-list"></invoke></function_calls>`,
    [
      { name: 'file-write', args: { path: 'a.md', content: '用 </parameter> 结束\n```' } },
      { name: 'file-list', args: {} },
    ],
  ],
  [
    'markup with bars',
    '',
    '<｜DSML｜tool_calls>\n<｜DSML｜invoke name="file-read">\n<｜DSML｜parameter name="path" string="true">a.ts</｜DSML｜parameter>\n</｜DSML｜invoke>\n</｜DSML｜tool_calls>',
    [read],
  ],
  [
    'a function with its values on lines of their own',
    '读一下',
    '<tool_call>\n<function=file-read>\n<parameter=path>\na.ts\n</parameter>\n</function>\n</tool_call>',
    [read],
  ],
  ['a function with JSON', '', '<function=file-read>{"path": "a.ts"}</function>', [read]],
  [
    'pairs of tags',
    '读',
    `<tool_call>file-write
<arg_key>path</arg_key>
<arg_value>README.md</arg_value>
<arg_key>content</arg_key>
<arg_value>${content}</arg_value>
</tool_call>\n<tool_call>file-list</tool_call>`,
    [write, { name: 'file-list', args: {} }],
  ],
  [
    'JSON between special tokens',
    '读',
    `<|tool_calls_section_begin|><|tool_call_begin|>functions.file-write:0<|tool_call_argument_begin|>${JSON.stringify(write.args)}<|tool_call_end|><|tool_call_begin|>functions.file-read:1<|tool_call_argument_begin|>{"path": "a.ts"}<|tool_call_end|><|tool_calls_section_end|>`,
    [
      { ...write, name: 'functions.file-write' },
      { ...read, name: 'functions.file-read' },
    ],
  ],
  [
    'JSON for a recipient',
    '读',
    '<|start|>assistant<|channel|>commentary to=functions.file-read <|constrain|>json<|message|>{"path": "a.ts"}<|call|>',
    [{ ...read, name: 'functions.file-read' }],
  ],
]

test.each(answers)('%s is read at the end of an answer and ignored elsewhere', (_, before, end, calls) => {
  const text = `${before}\n${end}`
  const isFenced = end.startsWith('```')
  const found = writtenCalls(text, isFenced)
  expect(found?.calls).toEqual(calls)
  // `start` must lie before wrapper tags and opening fences too, or they would remain in the text
  // that precedes the calls.
  expect(text.slice(0, found?.start).trim()).toBe(before)
  // A sentence after the calls makes them a quotation, even in the mode that fits them.
  expect(writtenCalls(`${text}\n就是这样写。`, isFenced)).toBeUndefined()
  if (!isFenced) expect(writtenCalls(`${before}\n${fenced(end, 'xml')}`)).toBeUndefined()
  // The modes don't overlap. In the fenced mode, for example, unfenced text at the end stops the
  // backward walk before any call is collected.
  expect(writtenCalls(text, !isFenced)).toBeUndefined()
})

// The default mode applies here. The indented call fails because of its four spaces: more than one
// before the bracket marks an example, unless the value continues earlier calls or follows wrapper
// tags.
test.each([
  ['data', '配置如下：\n```json\n{"name": "my-app", "version": "1.0.0"}\n```'],
  ['a fenced call that is no envelope', fenced(bareRead)],
  ['a quoted page that ends in an envelope', `\`\`\`\`md\n# 用法\n${fenced(envelope)}\n\`\`\`\``],
  ['an indented call', `例如：\n\n    ${bareRead}`],
  ['markup in a line', '写成 `<function=file-read>{"path": "a.ts"}</function>`'],
  ['JSON and markup in a line', `写成 \`<tool_call>${bareRead}</tool_call>\``],
  ['a link', '见 [说明](http://a.cn/{id}) 与 if (a) { b[0] = 1 }'],
  ['an open tag', '看 <invoke name="x"> 后文'],
])('%s is not read as a call', (_name, text) => {
  expect(writtenCalls(text)).toBeUndefined()
})

test.each([
  '{"tool_calls": [{"function": {"name": "file-write", "arguments": "{\\"content\\": \\"abc',
  '```json\n{"tool_calls": [{"function": {"name": "file-write", "arguments": {"content": "{}',
  '{"tool": "file-write", "parameters": {"path": "a", "content": "{}',
  '<invoke name="file-write"><parameter name="content">写到一半',
  '<function=file-read>{"path": "a.ts"',
])('an incomplete call is reported: %s', (text) => {
  // `好` and the line break are two characters, hence `start: 2`. The empty list keeps half-written
  // arguments from being passed on as a call.
  expect(writtenCalls(`好\n${text}`, text.startsWith('```'))).toEqual({ start: 2, calls: [] })
})

test('a long answer full of open brackets is read quickly', () => {
  const started = performance.now()
  const texts = ['{ a[ ', '\n{ a[ ', '<invoke name="x"><parameter name="a">', '<invoke name="x"> a </invoke ']
  // The second text has 50,000 lines that each open brackets without closing them. `MAX_UNCLOSED`
  // ends the search after 50, where a scan from every line would take quadratic time.
  for (const text of texts) expect(writtenCalls(text.repeat(50_000))?.calls ?? []).toEqual([])
  expect(performance.now() - started).toBeLessThan(3000)
})
