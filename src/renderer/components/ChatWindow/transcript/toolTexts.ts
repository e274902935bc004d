import { callObject } from '../../../../shared/agent/callObject'
import type { AgentStep } from '../../../../shared/agent/events'
import type { ToolDisplay } from '../../../../shared/tools'

/** A call in the words of the user, as its tool names it. */
export function describeCall({ metadata }: AgentStep): ToolDisplay & { object: string } {
  const { toolName = '', display, args = {}, cwd, toolPurpose } = metadata
  return { icon: 'Settings2', label: toolName, ...display, object: toolPurpose ?? callObject(args, cwd) }
}

const outcomes: Record<string, string> = {
  error: '失败',
  rejected: '未允许',
  skipped_by_user: '已跳过',
  'skipped-by-user': '已跳过',
  user_modified: '按你的意见调整',
}

/** Nothing for what went well. */
export const outcomeText = (result: AgentStep): string | undefined => outcomes[result.metadata.status ?? '']
