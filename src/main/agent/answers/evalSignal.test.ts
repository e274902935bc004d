/*
 * Checks which signal is read from the end of an answer and what is left of the text without it.
 * Each table row goes through both `parseEvalSignal` and `stripBriefSignal`, so the two must agree
 * on where a brief signal begins. The other cases cover the rank of closing tools and the tolerant
 * reading of task lists.
 */
import { expect, test } from 'vitest'
import {
  BRIEF_EVAL_EXAMPLE,
  formatIncompleteTasks,
  parseEvalSignal,
  parseTaskIncompleteArgs,
  stripBriefSignal,
} from './evalSignal'

const example = [{ step: 2, task: '接入 GLM 接口', why: '配置文件还没改' }]

// Only brief signals are cut off, so the text with 【评估】 marks stays whole; its last mark decides.
// An empty list counts as done only on a line of its own, unlike the one after 返回.
test.each<[string, ReturnType<typeof parseEvalSignal>, string]>([
  [
    `还差一步\n\`\`\`json\n${BRIEF_EVAL_EXAMPLE}\n\`\`\``,
    { kind: 'incomplete', tasks: example, source: 'brief' },
    '还差一步',
  ],
  [`还差：${BRIEF_EVAL_EXAMPLE}`, { kind: 'incomplete', tasks: example, source: 'brief' }, '还差：'],
  ['好了\n\n\n\n都好了\n[]', { kind: 'done', tasks: [], source: 'brief' }, '好了\n\n都好了'],
  ['全部完成\ntrue\n', { kind: 'done', tasks: [], source: 'brief' }, '全部完成'],
  [
    '["测试", "部署 [预览]"]',
    { kind: 'incomplete', tasks: [{ task: '测试' }, { task: '部署 [预览]' }], source: 'brief' },
    '',
  ],
  [
    '【评估】YES\n…\n【评估】: NO\n【剩余】 登录页',
    { kind: 'incomplete', tasks: [{ task: '登录页' }], source: 'protocol' },
    '【评估】YES\n…\n【评估】: NO\n【剩余】 登录页',
  ],
  ['见文献 [1]', { kind: 'none', tasks: [] }, '见文献 [1]'],
  ['返回 []', { kind: 'none', tasks: [] }, '返回 []'],
  ['结果是 true', { kind: 'none', tasks: [] }, '结果是 true'],
  ['[{"step": 2, "task": "接', { kind: 'none', tasks: [] }, '[{"step": 2, "task": "接'],
])('%s', (text, signal, rest) => {
  expect(parseEvalSignal(text)).toEqual(signal)
  expect(stripBriefSignal(text)).toBe(rest)
})

test('a closing tool speaks louder than the text', () => {
  const incomplete = { name: 'task_incomplete', arguments: '{"tasks": ["测试"]}' }
  expect(parseEvalSignal('【评估】YES', [incomplete])).toEqual({
    kind: 'incomplete',
    tasks: [{ task: '测试' }],
    source: 'tool',
  })
  // Completion wins even though the incomplete call comes first in the list.
  expect(parseEvalSignal('【评估】NO', [incomplete, { name: 'task_complete', arguments: '{}' }]).kind).toBe(
    'done',
  )
})

test('remaining tasks are read under any of their names, and written as a list', () => {
  const tasks = parseTaskIncompleteArgs({
    tasks: [
      '测试',
      { title: '', desc: '登录', gap: '接口' },
      { stepNumber: '步骤 4' },
      { index: Number.NaN },
      7,
      null,
    ],
  })
  // The blank `title` is passed over for `desc`, and a step without a text gets its name from its
  // number. NaN, 7 and null give no task.
  expect(tasks).toEqual([{ task: '测试' }, { task: '登录', why: '接口' }, { task: '第 4 步', step: 4 }])
  // A known step replaces the position, so the third line is numbered 4.
  expect(formatIncompleteTasks(tasks)).toBe('  1. 测试\n  2. 登录（还差：接口）\n  4. 第 4 步')
  expect(parseTaskIncompleteArgs({ remaining: ['测试'] })).toEqual([{ task: '测试' }])
  expect(parseTaskIncompleteArgs('["测试"]')).toEqual([{ task: '测试' }])
  expect(parseTaskIncompleteArgs('不是 JSON')).toEqual([])
  expect(parseTaskIncompleteArgs({ tasks: '测试' })).toEqual([])
})
