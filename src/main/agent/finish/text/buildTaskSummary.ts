/*
 * Builds a numbered list of what succeeded in a task, followed by its files and the progress of
 * its plan. Each successful call is turned into lines of text, and equal lines are merged before
 * they are counted.
 */
import type { GeneratedFile, ToolExecutionRecord } from '../../../../shared/agent/work'
import { SHELL_TOOL } from '../../../tools/registry/toolNames'
import type { AgentState } from '../../task/state/AgentState'

/** What was done, one line each; empty for a task that only answered. */
export function buildTaskSummary(
  { toolExecutions, plan }: Pick<AgentState, 'toolExecutions' | 'plan'>,
  files: GeneratedFile[],
): string {
  // Writing the same file three times gives one line, and the total in the heading counts it once.
  const actions = [...new Set(toolExecutions.filter(({ success }) => success).flatMap(actionsOf))]
  if (actions.length === 0 && files.length === 0) return ''
  const done = plan.filter(({ status }) => status === 'done').length
  const left = plan.length - done
  return [
    actions.length > 0
      ? `好啦，这次任务我完成了 ${actions.length} 件事：`
      : '好啦，这次任务做完了，主要产出有这些：',
    ...actions.map((action, at) => `${at + 1}. ${action}`),
    ...(files.length > 0 ? [...(actions.length > 0 ? [''] : []), `一共产出了 ${files.length} 个文件：`] : []),
    ...files.map(({ path }) => `- 📄 ${path}`),
    ...(plan.length > 1 ? ['', planLine(plan.length, done, left)] : []),
  ].join('\n')
}

/**
 * With two of three steps done, this reports 2/3 and one step left.
 */
const planLine = (all: number, done: number, left: number) =>
  left === 0
    ? `计划里的 ${all} 步都搞定啦 ✅`
    : `计划完成了 ${done}/${all} 步，还剩 ${left} 步没做完，见下面的反思复盘 ⏳`

const verbs: Record<string, string> = {
  'file-write': '创建/写入',
  'file-append': '追加写入',
  'file-delete': '删除',
}

function actionsOf({ name, args, changedFiles = [] }: ToolExecutionRecord): string[] {
  if (name === SHELL_TOOL) {
    // The arguments come from the model, so the command may be missing or no string; such a call
    // adds no line.
    const command = typeof args.command === 'string' ? args.command.trim() : ''
    return command ? [`执行命令: ${command.slice(0, 100)}`] : []
  }
  return changedFiles.map((path) => `${verbs[name] ?? '修改'} ${path}`)
}
