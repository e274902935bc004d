import { expect, test } from 'vitest'
import { BaseTool } from '../../tools/registry/BaseTool'
import { ToolRegistry } from '../../tools/registry/ToolRegistry'
import { FILE_WRITE_TOOLS } from '../../tools/registry/toolNames'
import type { ToolArgs } from '../../tools/registry/types'
import { isOfferedIn } from './offer'
import { taskToolRegistry } from './registryView'
import { assessRisk } from './assessRisk'

class Echo extends BaseTool {
  readonly description = '原样返回'
  readonly securityLevel = 'low'
  readonly inputSchema = {
    type: 'object',
    properties: { limit: { type: 'number' }, path: { type: 'string', description: '路径' } },
    required: ['path'],
  }
  constructor(readonly name: string) {
    super()
  }
  async execute(args: ToolArgs) {
    return { success: true, ...args }
  }
}

const names = [
  'file-read',
  'replace-in-file',
  'web-browse',
  'docx-generate',
  'deploy',
  'create_issue',
  'image-gen',
  'code-exec',
  'task_complete',
]
const registry = new ToolRegistry()
for (const name of names) registry.registerTool(new Echo(name))

test.each([
  ['', names],
  ['tool-task', names],
  ['code-task', names.filter((name) => name !== 'image-gen')],
  ['doc-gen', names.filter((name) => name !== 'image-gen' && name !== 'code-exec')],
  ['qa', ['file-read', 'replace-in-file', 'web-browse', 'task_complete']],
])('category "%s" offers its tools', (category, expected) => {
  expect(names.filter((name) => isOfferedIn(category, name))).toEqual(expected)
})

test('a task sees and runs only its enabled tools, under the names that agents give them', async () => {
  const seen: unknown[] = []
  const view = taskToolRegistry(registry, {
    enabledTools: ['docx-gen', 'file-edit'],
    onResult: (tool, ...call) => seen.push([tool.name, ...call]),
  })
  expect(view.getToolDefinitions().map((tool) => tool.name)).toEqual([
    'replace-in-file',
    'docx-generate',
    'task_complete',
  ])
  await expect(view.executeTool('file-read', { path: 'a' })).rejects.toThrow('工具 "file-read" 不可用')
  await view.executeTool('docx-generate', { file: 'a', limit: '3' })
  expect(seen).toEqual([['docx-generate', { path: 'a', limit: 3 }, { success: true, path: 'a', limit: 3 }]])
})

test('a call that only stood in the text cannot reach a tool that the category or the search switch took away', async () => {
  const view = taskToolRegistry(registry, { category: 'code-task', searchEnabled: false })
  await expect(view.executeTool('image-gen', { path: 'a' })).rejects.toThrow('不可用')
  await expect(view.executeTool('web-browse', { path: 'a' })).rejects.toThrow('不可用')
  await expect(view.executeTool('none', {})).rejects.toThrow('工具 "none" 不存在')
  await expect(view.executeTool('deploy', { path: 'a' })).resolves.toMatchObject({ success: true })
})

test('risk is that of the riskiest label', () => {
  expect(assessRisk([])).toBe('low')
  expect(assessRisk(['read_file', 'step_1'])).toBe('medium')
  expect(assessRisk(['step_1', 'shell-exec', 'read_file'])).toBe('high')
  expect(FILE_WRITE_TOOLS.size).toBe(19)
})
