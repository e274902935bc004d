/*
 * Pins how goals are classified and which of them ask for a new project, with one goal per row.
 */
import { expect, test } from 'vitest'
import { classifyTask } from './classifyTask'
import { isNewProjectGoal } from './isNewProjectGoal'

test.each([
  ['写一份 JavaScript 报告', 'non-code', 2, 'lite', false],
  ['启动项目', 'config-deploy', 1, 'fast', false],
  ['NPM  run dev 之后告诉我端口', 'config-deploy', 2, 'lite', false],
  ['这个函数是干什么的', 'code-understand', 1, 'fast', false],
  ['登录页报错了', 'bug-fix', 2, 'lite', false],
  ['给登录补一个测试', 'test-write', 2, 'lite', false],
  ['整理一下代码', 'refactor', 2, 'lite', true],
  ['列表太慢', 'perf-optimize', 2, 'lite', true],
  ['增加导出功能', 'feature-enhance', 2, 'lite', false],
  ['做一个待办应用', 'feature-implement', 2, 'lite', false],
  ['给整个站点加上深色模式', 'feature-implement', 3, 'full', true],
])('%s is %s', (goal, type, complexity, path, needsMultiRole) => {
  // The reason is left out of the comparison, so its wording may change freely.
  expect(classifyTask(goal)).toMatchObject({ type, complexity, path, needsMultiRole })
})

// The last three goals do contain words for making a project, but they also name existing work to
// build on, and that overrules the request.
test.each([
  ['帮我新建一个待办应用', true],
  ['从零写一个 Todo APP', true],
  ['', false],
  ['修复登录报错', false],
  ['启动刚才创建的那个项目', false],
  ['打开之前做过的网站', false],
  ['在当前项目里新建一个工具函数库工程', false],
  ['基于现有代码生成一个管理系统', false],
  ['在本项目中生成一个小工具', false],
])('a new project? %s', (goal, expected) => {
  expect(isNewProjectGoal(goal)).toBe(expected)
})
