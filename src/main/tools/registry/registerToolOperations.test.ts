import { join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { BaseTool } from './BaseTool'
import { ToolRegistry } from './ToolRegistry'
import { registerToolOperations } from './registerToolOperations'
import type { ToolArgs, ToolContext } from './types'

class EchoTool extends BaseTool {
  readonly name = 'echo'
  readonly description = ''
  readonly securityLevel = 'low'
  readonly inputSchema = { type: 'object' }

  async execute(args: ToolArgs, context?: ToolContext) {
    return { args, context }
  }
}

test('the page can run a tool but only set some fields of its context', async () => {
  const registry = new ToolRegistry()
  registry.registerTool(new EchoTool())
  const bridge = new Bridge()
  registerToolOperations(bridge, registry)
  const execute = (request: unknown) => bridge.dispatch({} as ShellWindow, 'tools.execute', [request])
  const workspacePath = resolve('project')
  const context = { workspacePath, autoApprove: true, allowedPaths: ['/a', 1], signal: {} }
  expect(await execute({ name: 'echo', args: { a: 1 }, context })).toEqual({
    success: true,
    data: {
      args: { a: 1 },
      context: { workspacePath, outputDir: join(workspacePath, '.quorvel-output'), allowedPaths: ['/a'] },
    },
  })
  expect(await execute({ name: 'gone', args: {} })).toEqual({ success: false, error: '工具 "gone" 不存在' })
  expect(await execute(null)).toMatchObject({ success: false })
})
