import { projectChecks } from '../../../shared/agent/work'
import { BaseTool, NO_EFFECTS } from './BaseTool'
import { NO_ACTION_NEEDED_TOOL, TASK_COMPLETE_TOOL, TASK_INCOMPLETE_TOOL } from './toolNames'
import type { ToolRegistry } from './ToolRegistry'
import type { JsonSchema } from './types'

/** Registers the tools that a model calls to end its work. Their results only confirm the call. */
export function registerClosingTools(registry: ToolRegistry): void {
  registry.registerTool(new TaskCompleteTool())
  registry.registerTool(new TaskIncompleteTool())
  registry.registerTool(new NoActionNeededTool())
}

const NO_ARGUMENTS: JsonSchema = { type: 'object', properties: {} }

abstract class ClosingTool extends BaseTool {
  readonly securityLevel = 'low'

  override effects() {
    return NO_EFFECTS
  }
}

class TaskCompleteTool extends ClosingTool {
  readonly name = TASK_COMPLETE_TOOL
  readonly description = '结束这一轮：要做的都做完了，或用户说不用做了。'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      skipChecks: {
        type: 'array',
        items: { type: 'string', enum: [...projectChecks] },
        description: '收尾之后的检查中，用户说了不要运行的',
      },
      skipCommit: {
        type: 'boolean',
        description: '用户说了先不要提交，或只要提交一部分',
      },
    },
  }

  async execute() {
    return { ok: true, message: '已确认任务完成。' }
  }
}

class TaskIncompleteTool extends ClosingTool {
  readonly name = TASK_INCOMPLETE_TOOL
  readonly description = '结束这一轮：有没做完的，或需要用户提供、决定什么才能继续。'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      tasks: {
        type: 'array',
        description: '没做完的事，以及为什么',
        items: {
          type: 'object',
          properties: {
            task: { type: 'string' },
            why: { type: 'string' },
          },
          required: ['task'],
        },
      },
      need: {
        type: 'string',
        description: '要用户提供或决定的，写成对用户说的话。用户回复之后，这个任务会接着做。不需要用户时不传',
      },
    },
    examples: [
      { tasks: [{ task: '接入登录接口', why: '测试服务器连不上' }] },
      { tasks: [{ task: '发布到服务器' }], need: '请告诉我服务器的地址和登录名' },
    ],
  }

  async execute() {
    return { ok: true, message: '已记录没做完的事。' }
  }
}

class NoActionNeededTool extends ClosingTool {
  readonly name = NO_ACTION_NEEDED_TOOL
  readonly description =
    '结束这一轮：回答就是用户要的，或一切已经如用户所愿，没有什么要改。之前没做完的事不受影响。'
  readonly inputSchema = NO_ARGUMENTS

  async execute() {
    return { ok: true, message: '已确认本轮无需操作，以当前回答为准。' }
  }
}
