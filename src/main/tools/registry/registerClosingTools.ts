import { projectChecks } from '../../../shared/agent/work'
import { BaseTool, NO_EFFECTS } from './BaseTool'
import { NO_ACTION_NEEDED_TOOL, TASK_COMPLETE_TOOL, TASK_INCOMPLETE_TOOL } from './toolNames'
import type { ToolRegistry } from './ToolRegistry'
import type { JsonSchema } from './types'

/** The tools with which a model ends its work: what they answer only confirms that the call was seen. */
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
  readonly description =
    '声明任务全部完成。当计划中的每一步都已客观完成时调用本工具，不要在正文里输出 true。调用后系统会核对完成情况并同步计划状态。通常不需要参数。'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      skipChecks: {
        type: 'array',
        items: { type: 'string', enum: [...projectChecks] },
        description:
          '用户说了不要运行的检查。改动过代码时，系统会运行项目自己的构建（含类型检查）、lint 和测试；列在这里的不会运行，并会告诉用户',
      },
    },
  }

  async execute() {
    return { ok: true, message: '已确认任务全部完成，进入完成核对。' }
  }
}

class TaskIncompleteTool extends ClosingTool {
  readonly name = TASK_INCOMPLETE_TOOL
  readonly description =
    '声明仍有未完成的任务。只要计划中还有步骤没做完，就调用本工具并列出它们，不要在正文里输出 JSON 数组。未列出的步骤一律视为已完成，系统据此推进计划。'
  readonly inputSchema: JsonSchema = {
    type: 'object',
    properties: {
      tasks: {
        type: 'array',
        description: '未完成的任务列表',
        items: {
          type: 'object',
          properties: {
            step: { type: 'integer', description: '计划步骤编号，从 1 开始' },
            task: { type: 'string', description: '简短任务名' },
            why: { type: 'string', description: '还差什么' },
          },
          required: ['task'],
        },
      },
    },
    required: ['tasks'],
    examples: [{ tasks: [{ step: 2, task: '接入登录接口', why: '配置文件还没改' }] }],
  }

  async execute({ tasks }: { tasks: unknown[] }) {
    return { ok: true, message: `已记录 ${tasks.length} 个未完成任务，进入完成核对。` }
  }
}

class NoActionNeededTool extends ClosingTool {
  readonly name = NO_ACTION_NEEDED_TOOL
  readonly description = '声明本轮无需执行任何操作：已给出的回答即为最终答复。无需参数。'
  readonly inputSchema = NO_ARGUMENTS

  async execute() {
    return { ok: true, message: '已确认本轮无需操作，以当前回答为准。' }
  }
}
