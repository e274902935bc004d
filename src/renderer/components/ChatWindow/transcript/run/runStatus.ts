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

const LONG_WAIT_S = 15
/** Matches status messages that only say that the task is running. */
const isVague = /正在执行任务|正在分析|正在思考|准备中/

/**
 * Returns a text about what a running task is doing. `seconds` is the time since its start; `isSilent` means that the
 * model hasn't produced anything yet.
 */
export function runStatus(task: AgentTask, seconds: number, isSilent: boolean): string {
  const { statusMessage, status } = task
  if (isOver(task)) return ''
  if (isWaitingForUser(task)) return '等待用户确认…'
  if (!statusMessage) return texts[status] ?? ''
  if (isSilent && seconds >= LONG_WAIT_S && isVague.test(statusMessage))
    return `已等待 ${clock(seconds)}，模型仍在响应（网络慢或深度思考中）…`
  return withoutEmoji(statusMessage)
}

export function clock(seconds: number): string {
  if (seconds < 60) return `${seconds}s`
  return `${Math.floor(seconds / 60)}分${String(seconds % 60).padStart(2, '0')}s`
}
