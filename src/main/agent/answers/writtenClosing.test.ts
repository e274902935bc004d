/*
 * Checks how plain replies are mapped to a closing call, which ordinary answers must stay unread,
 * and how open tasks are gathered from loosely named fields.
 */
import { expect, test } from 'vitest'
import { readOpenTasks, readWrittenClosing } from './writtenClosing'

test.each([
  ['【评估】YES', 'task_complete'],
  ['都改好了。\n【评估】: yes', 'task_complete'],
  ['true', 'task_complete'],
  ['[]', 'task_complete'],
  ['【评估】NO\n【剩余】 登录页', 'task_incomplete', [{ task: '登录页' }]],
  [
    '```json\n[{"step": 2, "task": "接口", "why": "没配置"}]\n```',
    'task_incomplete',
    [{ task: '接口', why: '没配置' }],
  ],
  ['`task_complete`', 'task_complete'],
  ['task_incomplete({"tasks": ["测试"]})', 'task_incomplete', ['测试']],
  [
    '{"name": "task_incomplete", "arguments": {"tasks": [{"task": "测试"}]}}',
    'task_incomplete',
    [{ task: '测试' }],
  ],
])('reads %j as %s', (reply, name, tasks?) => {
  expect(readWrittenClosing(reply)).toEqual({ name, args: tasks ? { tasks } : {} })
})

/**
 * Only an empty list or one with `task` records counts as closing; other JSON lists may be the
 * answer itself.
 */
const cities = '["北京", "上海"]'
test.each(['都做完了。', '结果是 true', '见文献 [1]', '[1, 2]', cities, '没有。', '还不能 task_complete'])(
  'does not read %j as a closing call',
  (reply) => {
    expect(readWrittenClosing(reply)).toBeUndefined()
  },
)

test('reads open tasks under various field names', () => {
  const tasks = ['测试', { title: '', desc: '登录', gap: '接口' }, { reason: '缺少密码' }, 7, null]
  // The blank `title` falls through to `desc`, a lone `reason` becomes the task itself, and 7 and
  // null are dropped.
  const read = [{ task: '测试' }, { task: '登录', why: '接口' }, { task: '缺少密码' }]
  expect(readOpenTasks({ tasks })).toEqual(read)
  expect(readOpenTasks({ remaining: ['测试'] })).toEqual([{ task: '测试' }])
  expect(readOpenTasks({ tasks: '测试' })).toEqual([])
})
