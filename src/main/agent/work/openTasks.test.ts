/*
 * Checks how openTasksOf judges a task whose last call gives up: whether the user has to help, and
 * whether the model is repeating itself.
 */
import { expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { openTasksOf } from './openTasks'

const call = (name: string, args = {}): ToolExecutionRecord => ({
  name,
  args,
  result: '',
  success: true,
  duration: 1,
  timestamp: 1,
})
const giveUp = (task: string, why?: string) => call('task_incomplete', { tasks: [{ task, why }] })

it.each([
  ['发布', '需要服务器密码'],
  ['发布', '没有提供 API key'],
  ['选择配色', '需要用户决定用哪一种'],
  ['等待您确认域名', undefined],
  ['deploy', 'the user has to log in first'],
])('only the user can help with %s: %s', (task, why) => {
  expect(openTasksOf([giveUp(task, why)])).toMatchObject({ needsUser: true, isRepeated: false })
})

// A word such as 密码 isn't enough: in 缺少密码校验 the pattern's lookahead rejects it because 校验 follows.
it.each([
  ['密码输入框', '还没有写'],
  ['登录页', '缺少密码校验'],
  ['样式', undefined],
  ['用户确认弹窗', '配置文件还没改'],
])('the model can go on with %s: %s', (task, why) => {
  expect(openTasksOf([giveUp(task, why)])?.needsUser).toBe(false)
})

it('knows whether a model gives up for the same reason again', () => {
  const write = call('file-write')
  expect(openTasksOf([giveUp('样式'), write, giveUp('样式')])?.isRepeated).toBe(true)
  // No action lies between these two calls, so the second is a repeat although its task has
  // another name. The next case has both a write and a new name.
  expect(openTasksOf([giveUp('样式'), giveUp('页面的样式')])?.isRepeated).toBe(true)
  expect(openTasksOf([giveUp('样式'), write, giveUp('图表')])?.isRepeated).toBe(false)
  expect(openTasksOf([giveUp('样式'), write])).toBeUndefined()
})
