import { isWaitingForUser, isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { withoutEmoji } from '../../../../../shared/text/withoutEmoji'

const texts: Record<string, string> = {
  clarifying: '需求分析中…',
  planning: '任务规划中…',
  executing: '执行中…',
  selecting_tools: '选择工具…',
  observing: '观察结果…',
  thinking: '思考中…',
  reflecting: '评估中…',
  evaluating: '评估中…',
  verifying: '验证中…',
  outputting: '生成输出…',
  paused: '已暂停',
}

/** Returns a text about what a running task is doing. `silence` is the time in seconds since anything has happened. */
export function runStatus(task: AgentTask, silence: number): string {
  const { statusMessage, status } = task
  if (isOver(task)) return ''
  if (isWaitingForUser(task)) return '等待用户确认…'
  return withWaitingTime(statusMessage ? withoutEmoji(statusMessage) : (texts[status] ?? ''), silence)
}

export const LONG_WAIT_S = 10

/** Adds how long nothing has happened: some models send nothing for minutes while they think or write a file. */
export const withWaitingTime = (text: string, silence: number): string =>
  silence < LONG_WAIT_S ? text : `${text}（已等 ${clock(silence)}）`

export function clock(seconds: number): string {
  if (seconds < 60) return `${seconds}s`
  return `${Math.floor(seconds / 60)}分${String(seconds % 60).padStart(2, '0')}s`
}
