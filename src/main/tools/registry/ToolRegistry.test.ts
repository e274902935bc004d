/*
 * Runs the registry end to end with a small tool that gives back its arguments, so a test sees
 * what reached the tool after conversion. A call passes the lookup, the enabled check, conversion
 * and validation before it runs, and the cases fail at one stage after another. Each test starts
 * with a new registry that holds one enabled and one disabled tool.
 */
import { beforeEach, expect, test } from 'vitest'
import { BaseTool } from './BaseTool'
import { ToolRegistry } from './ToolRegistry'
import type { JsonSchema, ToolArgs } from './types'

class NoteTool extends BaseTool {
  override readonly enabled: boolean
  readonly name: string
  readonly description = '记笔记'
  readonly securityLevel = 'medium'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      path: { type: 'string', description: '文件' },
      content: { type: 'string', minLength: 0 },
      tags: { type: 'array', items: { type: 'string', enum: ['a', 'b'] } },
    },
    required: ['path', 'content'],
    examples: [{ path: 'a.md', content: 'x' }],
  }

  constructor(name: string, enabled = true) {
    super()
    this.name = name
    this.enabled = enabled
  }

  async execute(args: ToolArgs) {
    return args
  }
}

let registry: ToolRegistry
beforeEach(() => {
  registry = new ToolRegistry()
  registry.registerTool(new NoteTool('note'))
  registry.registerTool(new NoteTool('sleeping', false))
})

test('converts arguments to the types of the schema before running a tool', async () => {
  // `file` and `text` arrive as `path` and `content`. The empty text counts as present, and the
  // unknown `extra` is kept.
  expect(await registry.executeTool('note', { file: 'a', text: '', extra: 1 })).toEqual({
    path: 'a',
    content: '',
    extra: 1,
  })
})

// The arguments for `sleeping` are valid, so only its disabled state can cause that error. `abc`
// isn't JSON, so conversion leaves it a string.
test.each([
  ['missing', {}, '工具 "missing" 不存在'],
  ['sleeping', { path: 'a', content: '' }, '工具 "sleeping" 已被禁用'],
  [
    'note',
    { content: 'x' },
    '工具 "note" 参数错误: 缺少必填参数 "path" (文件)。请提供 path 参数再重新调用。',
  ],
  ['note', 'abc', '工具 "note" 参数错误: 参数必须是一个对象'],
])('%s %j: %s', async (name, args, message) => {
  await expect(registry.executeTool(name, args as ToolArgs)).rejects.toThrow(message)
})

test('reports each argument that violates the schema, with an example', async () => {
  // Conversion turns the number 4 into the text "4", which is as little in the enum as "c". The
  // list of errors has to match in length, so an error for `tags[0]` would fail the test.
  const call = registry.executeTool('note', { path: 'a', content: 'b', tags: ['a', 'c', 4] })
  await expect(call).rejects.toMatchObject({
    name: 'ToolValidationError',
    schemaErrors: [{ path: 'tags[1]' }, { path: 'tags[2]' }],
    message: expect.stringMatching(
      /修正后重试：\n- tags\[1\]: .+\n- .+\n\n【正确调用示例】\n\{"path":"a.md","content":"x"\}$/,
    ),
  })
})

test('offers models only enabled tools, without examples, but lists all tools', () => {
  const [offered, ...others] = registry.getToolDefinitions()
  expect(offered).toMatchObject({ name: 'note', description: '记笔记', input_schema: { type: 'object' } })
  expect(offered?.input_schema).not.toHaveProperty('examples')
  expect(others).toEqual([])
  expect(registry.listTools().map((tool) => [tool.name, tool.description])).toEqual([
    ['note', '记笔记'],
    ['sleeping', '记笔记'],
  ])
  expect(registry.getSecurityLevel('unknown')).toBe('high')
})
