import { isRecord } from '../../../shared/record'
import { failure } from '../../../shared/result'
import type { Bridge } from '../../bridge/bridge'
import { outputFolderOf } from '../../workspace/folders/outputFolder'
import type { ToolRegistry } from './ToolRegistry'
import type { ToolContext } from './types'

export function registerToolOperations(bridge: Bridge, registry: ToolRegistry): void {
  bridge.handle('tools', {
    list: () => ({ success: true, data: registry.listTools() }),
    getSecurityLevel: (name) => ({ success: true, data: registry.getSecurityLevel(name) }),
    async execute(request) {
      try {
        if (!isRecord(request) || typeof request.name !== 'string') throw new Error('请求缺少工具名称')
        const context = readContext(request.context)
        return { success: true, data: await registry.executeTool(request.name, request.args, context) }
      } catch (error) {
        return failure(error)
      }
    },
  })
}

/**
 * Copies only the fields that the page is allowed to set. Permissions and abort signals can only come from a running
 * task.
 */
function readContext(value: unknown): ToolContext {
  if (!isRecord(value)) return {}
  const text = (name: string) => {
    const field = value[name]
    return typeof field === 'string' && field ? field : undefined
  }
  const workspacePath = text('workspacePath')
  return {
    workspacePath,
    conversationId: text('conversationId'),
    taskId: text('taskId'),
    currentCwd: text('currentCwd'),
    outputDir: workspacePath && outputFolderOf(workspacePath),
    allowedPaths: Array.isArray(value.allowedPaths)
      ? value.allowedPaths.filter((path) => typeof path === 'string')
      : [],
  }
}
