/*
 * Checks which texts a reader sees for a task, given its steps, result and ending. Small builders
 * create the steps, and `textsOf` puts them into a task with a message that refers to it. The rows
 * from `createRows` are then reduced to their texts in row order, so the expected lists check the
 * position as well as the wording.
 */
import { expect, test } from 'vitest'
import type { AgentStep } from '../../../../shared/agent/events'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { createRows } from './rows'

/**
 * The content doubles as the id, so steps that repeat a text also share an id.
 */
const step = (content: string, metadata: AgentStep['metadata']): AgentStep => ({
  ...{ id: content, type: 'stream', content, timestamp: 1 },
  metadata,
})
const said = (text: string, round: number) => step(text, { streamGroupId: `round-${round}` })
const note = (line: string) => step(`${line}\n`, { isOperation: true, streamGroupId: 'operation' })

function textsOf(changed: Partial<AgentTask>): string[] {
  // The later spread wins, so `changed` can replace any default, such as the status.
  const task: AgentTask = {
    ...{ id: 't', title: '', goal: '', status: 'completed', steps: [], createdAt: 1, updatedAt: 2 },
    ...{ toolCallsCount: 0, shape: 1 },
    ...changed,
  }
  const message = {
    id: 'm',
    role: 'assistant' as const,
    content: '',
    timestamp: 1,
    agentPhaseData: { taskId: 't', status: '', goal: '', steps: [] as [] },
  }
  // A text row holds only the index of its step, so its text is read from the task. Other rows
  // carry their own `text`, and rows without one add nothing to the list.
  return createRows()([message], [task]).flatMap((row) =>
    row.kind === 'text' ? (task.steps[row.at]?.content ?? '') : 'text' in row ? row.text : [],
  )
}

test('shows a text that the model repeats after a correction only once, and hides the corrections', () => {
  // The same answer comes in three rounds and the same failed write is noted twice; each is
  // expected once, at its first place. Of the result, only the sentence that no step contains is
  // left.
  const steps = [
    ...[
      said('修好了。', 1),
      note('🛑 收口拦截：没有写入'),
      said('修好了。', 2),
      note('⚠️ 没有做成：写入 a.ts'),
    ],
    ...[said('修好了。', 3), note('⚠️ 没有做成：写入 a.ts'), note('⚠️ 任务未完成：你只输出了分析')],
  ]
  const result = '修好了。\n\n没有改动文件。'
  expect(textsOf({ steps, status: 'error', result })).toEqual([
    '修好了。',
    '⚠️ 没有做成：写入 a.ts',
    '没有改动文件。',
  ])
})

test.each([
  [
    '⚠️ 任务未完全完成：共 3 项已完成 1 项，剩余 2 项未完成',
    '⚠️ 任务未完全完成：共 3 项，已完成 1 项，剩余 2 项未完成',
  ],
  ['❌ 任务未完成：共 2 项均未完成', '❌ 任务未完成：共 2 项均未完成'],
])('shows why parts of a task are unfinished, without repeating the headline: %s', (headline, line) => {
  const open = '未完成项：\n· 注册页（已失败）'
  // The headline differs from the note on purpose: it ends in a full stop, and in the first case
  // it lacks a comma. The lines around it also have trailing spaces, so an exact comparison would
  // not recognise the repetition.
  const result = `做不了。\n\n${headline}。  \n  \n【未完成的具体原因】  \n${open}`
  const steps = [said('做不了。', 1), note(line)]
  expect(textsOf({ steps, status: 'error', result })).toEqual(['做不了。', open])
})

test('does not repeat an earlier answer when a check fails', () => {
  const steps = [
    said('标题改好了。', 1),
    said('测试与此无关。', 2),
    note('⚠️ 任务未完成：测试没有通过：adds'),
  ]
  const result = '标题改好了。\n\n测试与此无关。\n\n⚠️ 任务未完成：测试没有通过：adds\n\nnot ok 1 - adds'
  const texts = ['标题改好了。', '测试与此无关。', 'not ok 1 - adds']
  expect(textsOf({ steps, status: 'error', result })).toEqual(texts)
})

test('shows what a team has left open only at its end', () => {
  const role = { group: 'team-a-0', id: 'a', name: '测试工程师', emoji: '' }
  // The reason appears in a note, in `ending.reasons` and next to a failed role. None of them may
  // add a text here.
  const steps = [
    step('前端完成', { isOperation: true, role: { ...role, group: 'team-b-0', end: 'completed' } }),
    said('没有写导出。', 1),
    note('⚠️ 任务未完成：导出：不知道格式'),
    step('没有完成', { isOperation: true, role: { ...role, end: 'failed' } }),
  ]
  const ending = { kind: 'unfinished' as const, reasons: ['导出：不知道格式'] }
  expect(textsOf({ steps, status: 'error', ending, roleIds: ['b', 'a'] })).toEqual(['没有写导出。'])
})

test('leaves out texts that are only a heading or brackets, unless they are the answer', () => {
  // The last text counts as the answer, so `[]` stays although it consists only of brackets.
  expect(textsOf({ steps: [said('【分析】', 1), said('（）', 2), said('[]', 3)] })).toEqual(['[]'])
})

test('shows only the lasting notes of a finished task', () => {
  const result = '做好了。\n\n好啦，这次任务我完成了 1 件事\n\n⚠️ 测试没有验证'
  expect(textsOf({ steps: [said('做好了。', 1)], result })).toEqual(['做好了。', '⚠️ 测试没有验证'])
})
