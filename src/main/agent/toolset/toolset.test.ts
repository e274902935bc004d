import { expect, test } from 'vitest'
import { BaseTool } from '../../tools/registry/BaseTool'
import { ToolRegistry } from '../../tools/registry/ToolRegistry'
import type { ToolArgs } from '../../tools/registry/types'
import { taskToolRegistry } from './registryView'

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
  await expect(view.executeTool('none', {})).rejects.toThrow('工具 "none" 不存在')
  await view.executeTool('docx-generate', { file: 'a', limit: '3' })
  expect(seen).toEqual([['docx-generate', { path: 'a', limit: 3 }, { success: true, path: 'a', limit: 3 }]])
})
