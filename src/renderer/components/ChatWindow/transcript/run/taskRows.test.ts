/*
 * Feeds a generated stream of events through withEvent and checks the rows after each one. The
 * first test compares cached rows with freshly created ones; the second limits how many row
 * objects an event may replace. Both use roundsOf, whose remainders mix the cases in a fixed,
 * repeatable way.
 */
import { expect, it } from 'vitest'
import type { AgentEvent, AgentEventData, AgentStep } from '../../../../../shared/agent/events'
import { withEvent, type AgentTask } from '../../../../stores/tasks/agentTask'
import { createTaskRows, type TaskRow } from './taskRows'

const event = <Type extends keyof AgentEventData>(type: Type, data: AgentEventData[Type]) =>
  ({ type, data, taskId: 't' }) as AgentEvent
const step = (id: string, type: AgentStep['type'], content: string, metadata: AgentStep['metadata']) => ({
  ...{ id, type, content, metadata, timestamp: 1 },
})

/**
 * Generates rounds of thoughts, texts and calls. The calls end in another order than they started; some fail, some
 * write files.
 */
function* roundsOf(count: number): Generator<AgentEvent> {
  for (let round = 0; round < count; round++) {
    // All pieces share the id s, so the group with the round number is what tells one stream from
    // another.
    const stream = (group: string, content: string, isStreaming = true) =>
      event(
        'stream',
        step('s', 'stream', content, { streamGroupId: `${group}-${round}`, isStreaming, isDelta: true }),
      )
    if (round % 2) for (const piece of ['想', '一', '想']) yield stream('graph-thinking', piece)
    if (round % 3 === 0) for (const piece of ['第 ', `${round}`, ' 轮']) yield stream('graph-thought', piece)
    const line = step(`op-${round}`, 'stream', `📄 第 ${round} 页`, { isOperation: true, toolName: 'read' })
    // Rounds have one to four calls in turn: round 0 has one, round 3 has four.
    const calls = Array.from({ length: 1 + (round % 4) }, (_, at) => `call-${round}-${at}`)
    for (const id of calls) yield event('step', step(id, 'tool_call', '', { toolName: 'read' }))
    yield event('stream', line)
    for (const id of calls.toReversed()) {
      if (round % 5 === 0)
        yield event('file_change', { filePath: id, toolCallId: id } as AgentEventData['file_change'])
      // Every seventh round fails, starting with round 0.
      yield event('step', step(id, 'tool_result', '', { status: round % 7 ? 'success' : 'error' }))
    }
    yield stream('graph-thinking', '', false)
  }
}

const begun: AgentTask = {
  ...{ id: 't', title: '', goal: '', status: 'executing', steps: [], createdAt: 1, updatedAt: 2 },
  ...{ toolCallsCount: 0, shape: 1 },
}
/**
 * Replaces each folded group by its steps, so that the tests see single rows wherever they are
 * grouped.
 */
const unfolded = (rows: TaskRow[]) => rows.flatMap((row) => (row.kind === 'steps' ? row.steps : row))

it('updates the rows after each event to the same result as creating them from scratch', () => {
  const taskRows = createTaskRows()
  let task = begun
  for (const next of roundsOf(60)) {
    task = withEvent(task, next)
    // A new function has no cache, so its result shows what the cached rows should be.
    expect(taskRows(task, true)).toEqual(createTaskRows()(task, true))
  }
  const shown = unfolded(taskRows(task, true)).flatMap((row) => ('at' in row ? row.at : []))
  const own = task.steps.flatMap(({ type }, at) => (type === 'tool_result' ? [] : at))
  const lines = task.steps.flatMap(({ metadata }, at) => (metadata.isOperation ? at : []))
  // Results get no row of their own, and progress lines vanish once they are no longer the newest
  // step. All other steps must appear once and in order.
  expect(shown).toEqual(own.filter((at) => !lines.includes(at)))
})

it('creates only few new rows for an event of a long task', () => {
  const taskRows = createTaskRows()
  let task = begun
  let before = new Set<TaskRow>()
  for (const next of roundsOf(200)) {
    task = withEvent(task, next)
    const rows = unfolded(taskRows(task, true))
    // The set compares by identity, so a row that was rebuilt with equal content counts as new.
    // The run and end rows are rebuilt on each call and are part of the limit.
    const made = rows.filter((row) => !before.has(row)).length
    expect(made).toBeLessThan(12)
    before = new Set(rows)
  }
})
