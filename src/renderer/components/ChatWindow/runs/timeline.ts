import type { AgentEvent, AgentStep } from '../../../../shared/agent/events'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { retold } from '../../../stores/tasks/readTask'
import type { IconName } from '../../../theme/icons'
import { describeCall } from '../transcript/tools/toolTexts'

/** One thing that the agent thought, did or got. */
export interface TimelineEntry {
  icon: IconName
  label: string
  /** In a line. */
  text: string
  at: number
  /** All of it. */
  detail: string
}

const MOST_TOLD = 80
const MOST_LETTERS = 200

/** A recorded run as what the agent did: thousands of pieces make some dozen entries. */
export function timelineOf(taskId: string, events: AgentEvent[]): TimelineEntry[] {
  const bare: AgentTask = {
    ...{ id: taskId, title: '', goal: '', status: 'executing' },
    ...{ steps: [], createdAt: 0, updatedAt: 0, toolCallsCount: 0, shape: 0 },
  }
  const { steps, result, error } = retold(bare, events)
  const at = steps.at(-1)?.timestamp ?? 0
  return [
    ...steps.filter(({ content, type }) => type !== 'stream' || content.trim()).map(entryOf),
    ...(error ? [{ icon: 'XCircle', label: '错误', text: error, at, detail: error } as const] : []),
    ...(result ? [{ icon: 'CheckCircle2', label: '完成', text: result, at, detail: result } as const] : []),
  ]
}

function entryOf(step: AgentStep): TimelineEntry {
  const { type, content, timestamp: at, metadata } = step
  if (type === 'stream') return { icon: 'Brain', label: '思考', text: content, at, detail: content }
  const { icon, label, object } = describeCall(step)
  if (type === 'tool_call')
    return {
      icon: icon as IconName,
      label,
      text: object,
      at,
      detail: JSON.stringify(metadata.args ?? {}, null, 2),
    }
  const result = metadata.result ?? content
  return { icon: 'Check', label: '工具结果', text: result, at, detail: result }
}

/** What a new task is told of the run so far: all before the entry, at most the last of it. */
export function forkText(entries: TimelineEntry[], index: number): string {
  const told = entries.slice(0, index).slice(-MOST_TOLD)
  return [
    `【任务回放 · 分叉点 #${index}】`,
    ...told.map(({ label, text }) => `[${label}] ${inLine(text)}`),
  ].join('\n')
}

function inLine(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > MOST_LETTERS ? `${line.slice(0, MOST_LETTERS)}…` : line
}
