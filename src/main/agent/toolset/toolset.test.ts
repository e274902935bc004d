/*
 * Checks the filtered view of a tool registry: which tools it offers, which it runs and what it
 * reports. All tests share one registry of echoing tools and put their own view over it, so the
 * options of one test don't affect another.
 */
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
  override readonly isOptIn: boolean
  override readonly needsVision: boolean
  constructor(readonly name: string) {
    super()
    // The name alone decides the special traits, so one class can play the opt-in tool, the vision
    // tool and all the ordinary ones.
    this.isOptIn = name === 'apply-patch'
    this.needsVision = name === 'screenshot-page'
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
  'apply-patch',
  'screenshot-page',
  'task_complete',
]
const registry = new ToolRegistry()
for (const name of names) registry.registerTool(new Echo(name))

test('offers and runs only the enabled tools, also under their alternative names', async () => {
  const results: unknown[] = []
  const view = taskToolRegistry(registry, {
    enabledTools: ['docx-gen', 'file-edit'],
    onResult: (tool, ...call) => results.push([tool.name, ...call]),
  })
  // Enabled under other names, both tools appear under their registered ones and in the order of
  // registration. task_complete is there without being enabled, as one of the tools that are
  // always offered.
  expect(view.getToolDefinitions().map((tool) => tool.name)).toEqual([
    'replace-in-file',
    'docx-generate',
    'task_complete',
  ])
  // A registered tool that isn't enabled and a tool that doesn't exist are refused with different
  // words.
  await expect(view.executeTool('file-read', { path: 'a' })).rejects.toThrow('工具 "file-read" 不可用')
  await expect(view.executeTool('none', {})).rejects.toThrow('工具 "none" 不存在')
  // The arguments are normalized before the run: file becomes path and the text "3" the number 3.
  // onResult gets these, not the ones passed in.
  await view.executeTool('docx-generate', { file: 'a', limit: '3' })
  expect(results).toEqual([
    ['docx-generate', { path: 'a', limit: 3 }, { success: true, path: 'a', limit: 3 }],
  ])
})

test('a spare tool is offered only if it is enabled by name, but can always be called', async () => {
  const offered = (...enabledTools: string[]) =>
    taskToolRegistry(registry, { enabledTools })
      .getToolDefinitions()
      .map((tool) => tool.name)
  expect(offered()).not.toContain('apply-patch')
  expect(offered('apply-patch')).toContain('apply-patch')
  const view = taskToolRegistry(registry)
  // Opting in matters only for the offered list; the check before a call ignores it.
  expect(await view.executeTool('apply-patch', { path: 'a' })).toMatchObject({ success: true })
})

test('tools that return images are not available to a model without vision', async () => {
  const view = taskToolRegistry(registry, { acceptsImages: false })
  expect(view.getToolDefinitions().map((tool) => tool.name)).not.toContain('screenshot-page')
  expect(view.getTool('screenshot-page')).toBeUndefined()
  // Hiding the tool wouldn't be enough, since a model can still write its name; the call itself is
  // refused too.
  await expect(view.executeTool('screenshot-page', { path: 'a' })).rejects.toThrow('不可用')
})
