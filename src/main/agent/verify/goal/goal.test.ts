/*
 * Tests how goals are read and how the wiring of a desktop project is checked. The first two
 * tables need nothing but text. The last test works in one temporary folder and changes it step by
 * step, so its order matters: each expectation relies on the files written before it.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { asksToRepair } from './asksToRepair'
import { extractConstraints } from './extractConstraints'
import { verifyRuntimeWiring } from './verifyRuntimeWiring'

// The cases that expect nothing guard against false hits. In the last one, “and” and “Docker” are
// caught as package names and have to be filtered out again.
it.each([
  ['用 DeepSeek 写一个聊天页面，要流式输出', { models: ['DeepSeek'], features: ['stream'] }],
  ['调用 GLM-4.7-Flash 模型', { models: ['GLM-4.7-Flash'] }],
  ['换成 gpt-4o-mini', { models: ['gpt-4o-mini'] }],
  ['加一个夜间模式', { features: ['darkmode'] }],
  ['依赖：lodash', { deps: ['lodash'] }],
  ['先 npm install axios，再写请求', { deps: ['axios'] }],
  ['用 Python 和 vue3 写，iPhone15 上也能看，文件按 md5 去重', {}],
  ['用 Word 写一份报告', {}],
  ['用 Streamlit 做看板，流式布局，打包 exe', {}],
  ['标题做成打字机效果', {}],
  ['用 node 和 vite 搭建', {}],
  ['把 gpt-3.5 换成 gpt-4o', { models: ['gpt-4o'] }],
  ['不要安装 lodash，依赖：dayjs', { deps: ['dayjs'] }],
  ['移除依赖：moment。聊天不要流式输出', {}],
  ['run npm install and start it; 写一个安装 Docker 的脚本', {}],
])('reads what "%s" asks of the product', (goal, wanted) => {
  // The empty defaults make each case strict: a model, feature or package that isn't listed fails
  // it too.
  expect(extractConstraints(goal)).toEqual({ models: [], features: [], deps: [], ...wanted })
})

// Naming a check isn't enough: “add a test for the parser” has no word about failing or passing.
it.each([
  ['修复失败的测试', true],
  ['改完后确保 npm test 全部通过', true],
  ['make the build pass again', true],
  ['src/a.ts(3,1): error TS2322', true],
  ['把标题改成“测试版”', false],
  ['给首页加一个按钮', false],
  ['add a test for the parser', false],
])('"%s" asks for checks that pass: %s', (goal, isAsked) => {
  expect(asksToRepair(goal)).toBe(isAsked)
})

const folder = mkdtempSync(join(tmpdir(), 'wiring-'))
afterAll(() => rmSync(folder, { recursive: true }))

it('wants all three pieces of the wiring, in a desktop project only', async () => {
  const goal = '修复 window.electronAPI is undefined'
  const manifest = (name: string) =>
    writeFileSync(join(folder, 'package.json'), JSON.stringify({ devDependencies: { [name]: '1' } }))
  // The goal stays the same throughout, so the manifest alone explains why this step passes and
  // the next one fails.
  manifest('vite')
  expect((await verifyRuntimeWiring(goal, folder)).ok).toBe(true)
  manifest('electron')
  const { output } = await verifyRuntimeWiring(goal, folder)
  expect(output.match(/❌/g)).toHaveLength(3)

  // Each file supplies one piece: the exposed bridge, the preload path of the window and a call
  // from the page. The call uses another name than the goal does and is accepted.
  mkdirSync(join(folder, 'src'))
  writeFileSync(join(folder, 'preload.js'), "contextBridge.exposeInMainWorld('electronAPI', {})")
  writeFileSync(join(folder, 'main.js'), 'new BrowserWindow({ webPreferences: { preload: file } })')
  writeFileSync(join(folder, 'src/App.vue'), 'window.electron.invoke()')
  expect(await verifyRuntimeWiring(goal, folder)).toMatchObject({ ok: true, output: '' })
})
