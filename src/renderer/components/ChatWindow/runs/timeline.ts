/*
 * Turns the raw events of a recorded run into a list that people can read, and that list into
 * context for a new task. timelineOf first rebuilds the task from its events, so the timeline
 * rests on the same steps as a restored task. Each step then becomes an entry or is left out, and
 * an entry for the ending is added. Entries hold the complete text and a one-line summary;
 * forkText uses only the summaries.
 */
import type { AgentEvent, AgentStep } from '../../../../shared/agent/events'
import { toolCardStatus } from '../../../../shared/agent/toolCardStatus'
import { parseCutRecord } from '../../../../shared/text/parseCutRecord'
import { withoutEmoji } from '../../../../shared/text/withoutEmoji'
import { isOver, type AgentTask } from '../../../stores/tasks/agentTask'
import { END_LABELS, reasonOf, unshownResult } from '../../../stores/tasks/outcome'
import { restoreFromEvents } from '../../../stores/tasks/restoreFromEvents'
import type { IconName } from '../../../theme/icons'
import { stepDisplay } from '../transcript/run/stepDisplay'
import { describeCall, detailsOf, statusTexts } from '../transcript/tools/toolTexts'

/** A thought, text, tool call or result of the agent. */
export interface TimelineEntry {
  icon: IconName
  label: string
  /** A summary in one line. */
  text: string
  at: number
  /** The complete text. */
  detail: string
}

/**
 * With summaries of about 200 characters, this keeps the context for a new task to some 16000
 * characters, plus labels.
 */
const MAX_PREVIOUS_STEPS = 80
const MAX_TEXT_LENGTH = 200

/** Summarises the events of a recorded run as timeline entries. */
export function timelineOf(taskId: string, events: AgentEvent[]): TimelineEntry[] {
  // A blank task for the events to fill. Only what they set can appear in the timeline.
  const bare: AgentTask = {
    ...{ id: taskId, title: '', goal: '', status: 'executing' },
    ...{ steps: [], createdAt: 0, updatedAt: 0, toolCallsCount: 0, shape: 0 },
  }
  const task = restoreFromEvents(bare, events)
  const { steps } = task
  // A call and its result have the same step id, so they need separate maps. If an id occurs twice
  // within a type, the later step counts.
  const byId = (type: AgentStep['type']) =>
    new Map(steps.filter((step) => step.type === type).map((step) => [step.id, step]))
  const [calls, results] = [byId('tool_call'), byId('tool_result')]
  return [
    ...steps.flatMap((step, place) => {
      const result = results.get(step.id)
      // Put each result directly after its call, even if calls ran in parallel.
      if (step.type === 'tool_call') return [callEntry(step), ...(result ? [resultEntry(result)] : [])]
      // A result was already placed with its call. Only one whose call isn't recorded keeps its
      // own place.
      if (step.type === 'tool_result') return calls.has(step.id) ? [] : resultEntry(step)
      if (step.metadata.role) return entry('Users', '步骤', withoutEmoji(step.content), step.timestamp)
      const display = stepDisplay(task, place)
      if (!display) return []
      return display.kind === 'note'
        ? entry('Info', '步骤', withoutEmoji(display.text), step.timestamp)
        : entry('Brain', '思考', step.content, step.timestamp)
    }),
    ...endOf(task, steps.at(-1)?.timestamp ?? 0),
  ]
}

/**
 * The ending has no time of its own and takes that of the last step, or 0 if there are no steps. A
 * run that hasn't ended gets no entry.
 */
function endOf(task: AgentTask, at: number): TimelineEntry[] {
  const { status, result = '' } = task
  if (!isOver(task)) return []
  const label = END_LABELS[task.status]
  if (status === 'completed') return [entry('CheckCircle2', label, result, at)]
  if (status === 'cancelled') return [entry('XCircle', label, '', at)]
  if (status === 'error') return [entry('XCircle', label, reasonOf(task) || unshownResult(task) || '', at)]
  return [entry('MessageSquare', label, reasonOf(task) || result, at)]
}

/**
 * The summary is normally made from the detail. Calls pass a text of their own: the detail lists
 * all arguments, the summary names just the object, such as a.txt.
 */
const entry = (icon: IconName, label: string, detail: string, at: number, text = detail): TimelineEntry => ({
  ...{ icon, label, at, detail },
  text: inLine(text),
})

function callEntry(call: AgentStep): TimelineEntry {
  const { icon, label, object } = describeCall(call)
  return entry(icon, label, fieldsOf(call.metadata.args ?? {}), call.timestamp, object)
}

/** Returns the entry for a call's result, without what the call's entry shows already. */
function resultEntry(result: AgentStep): TimelineEntry {
  // The arguments are those repeated in the result itself. If it carries none, no field is left
  // out.
  const { args = {}, result: answer = result.content } = result.metadata
  // An answer that doesn't parse as a record is shown as plain text.
  const fields = parseCutRecord(answer)
  const isNew = ([name]: [string, unknown]) => !(name in args)
  // Texts count as 0 and numbers as 1, and sorting is stable: {totalLines: 2, content: "x"} gives
  // content first, while fields of the same kind keep their order.
  const isFigure = ([, value]: [string, unknown]) => Number(typeof value === 'number')
  const detail = fields
    ? fieldsOf(
        Object.fromEntries(
          Object.entries(fields)
            .filter(isNew)
            .toSorted((a, b) => isFigure(a) - isFigure(b)), // texts are more informative than numbers
        ),
      )
    : withoutEmoji(answer)
  const status = toolCardStatus(result, false)
  if (status === 'success') return entry('Check', '工具结果', detail, result.timestamp)
  return entry('XCircle', statusTexts[status], detail, result.timestamp)
}

const fieldsOf = (values: Record<string, unknown>): string =>
  detailsOf(values)
    .map(({ label, text }) => `${label}：${text}`)
    .join('\n')

/** Describes the run's steps before the entry to a new task. Only the last steps are included. */
export function forkText(entries: TimelineEntry[], index: number): string {
  // For index 100 these are entries 20 to 99. For index 0 there are none, and the heading stands
  // alone.
  const shown = entries.slice(0, index).slice(-MAX_PREVIOUS_STEPS)
  return [`【任务回放 · 分叉点 #${index}】`, ...shown.map(({ label, text }) => `[${label}] ${text}`)].join(
    '\n',
  )
}

function inLine(text: string): string {
  // Cutting to 2000 characters first spares the pattern from running over a huge result. The
  // second cut comes after whitespace is collapsed, so indentation doesn't use up the 200
  // characters.
  const line = text
    .slice(0, 10 * MAX_TEXT_LENGTH)
    .replace(/\s+/g, ' ')
    .trim()
  return line.length > MAX_TEXT_LENGTH ? `${line.slice(0, MAX_TEXT_LENGTH)}…` : line
}
