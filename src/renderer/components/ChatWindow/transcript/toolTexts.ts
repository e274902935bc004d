import type { AgentStep } from '../../../../shared/agent/events'
import type { ToolDisplay } from '../../../../shared/tools'

/** What names the object of a call, the most telling first. */
const objects = ['command', 'pattern', 'query', 'url', 'path', 'filePath', 'filename', 'title', 'name']

/** A call in the words of the user, as its tool names it. */
export function describeCall({ metadata }: AgentStep): ToolDisplay & { object: string } {
  const { toolName = '', display, args = {}, cwd = '', toolPurpose } = metadata
  const object = objects.map((name) => args[name]).find((value) => typeof value === 'string' && value)
  return {
    icon: 'Settings2',
    label: toolName,
    ...display,
    object: toolPurpose ?? inside(cwd, String(object ?? '')),
  }
}

/** Places in the task's folder are named from there. */
function inside(folder: string, text: string): string {
  if (!folder || !text.startsWith(folder)) return text
  return text.slice(folder.length).replace(/^[\\/]/, '') || (folder.split(/[\\/]/).at(-1) ?? '')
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
