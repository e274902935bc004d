import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { classifyTask } from './classifyTask'
import { exploreWorkspace, isNewProjectGoal, workspaceHasExistingProject } from './project'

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
  expect(classifyTask(goal)).toMatchObject({ type, complexity, path, needsMultiRole })
})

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

let folder = ''
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'project-'))
  await mkdir(join(folder, 'src/pages/deep'), { recursive: true })
  await mkdir(join(folder, 'node_modules/react'), { recursive: true })
  await mkdir(join(folder, '.secret'))
  await mkdir(join(folder, 'empty'))
  await writeFile(join(folder, 'package.json'), '{"name": "shop", "scripts": {"dev": "vite"}}')
  await writeFile(join(folder, 'README.md'), `# 商店\n${'x'.repeat(5000)}`)
})
afterAll(() => rm(folder, { recursive: true, force: true }))

test('a folder is summed up without its packages, hidden folders and long files', async () => {
  const summary = await exploreWorkspace(folder)
  expect(summary).toContain('src/pages/\n')
  expect(summary).toContain('scripts: {"dev":"vite"}')
  expect(summary).toContain('# 商店')
  expect(summary).not.toMatch(/node_modules|\.secret|x{1500}/)
  expect(await exploreWorkspace(join(folder, 'README.md'))).toBe('')
  expect(await exploreWorkspace('')).toBe('')
})

test('a project is there when a package.json or a src folder is', async () => {
  expect(await workspaceHasExistingProject(folder)).toBe(true)
  expect(await workspaceHasExistingProject(join(folder, 'empty'))).toBe(false)
  expect(await workspaceHasExistingProject(join(folder, 'none'))).toBe(false)
})
