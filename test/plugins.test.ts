/*
 * Takes a plugin through its whole life in the real window, from a local registry that offers it
 * and the package it depends on. The scripted model reacts to the tools and messages it is sent,
 * so its answers reveal whether the plugin's tool reaches a task. The same question is asked while
 * the plugin is active and again after it was uninstalled.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { filesOf, startRegistry } from '../src/main/plugins/testRegistry'
import { folder, models, newChat, page, say, shown, startChat } from './startChat'
import { chooseMode } from './user'

let registry: Awaited<ReturnType<typeof startRegistry>>

beforeAll(async () => {
  // The `require` makes the plugin work only if its dependency was installed along with it.
  const code = `const splitWords = require('split-words')
  exports.activate = (api) => {
    api.registerTool('count-words', ({ text }) => ({ words: splitWords(text).length }), {
      description: 'Counts the words of a text',
      inputSchema: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
    })
  }`
  const manifest = { id: 'words', name: '数词', version: '1.2.0', main: 'index.js' }
  const published = { name: '@lin/word-counter', version: '1.2.0' }
  const dependency = { name: 'split-words', version: '1.0.0' }
  const packageFile = { ...published, dependencies: { [dependency.name]: '^1.0.0' } }
  registry = await startRegistry([
    {
      ...{ ...published, description: 'Counts words, for Quorvel' },
      entries: filesOf({ 'package.json': packageFile, 'plugin.json': manifest, 'index.js': code }),
    },
    {
      ...dependency,
      entries: filesOf({
        'package.json': dependency,
        'index.js': `module.exports = (text) => text.split(' ')`,
      }),
    },
  ])
})
afterAll(() => registry?.stop())
startChat()

/**
 * Matches by contained text, so a label that is part of another one would match both.
 */
const button = (text: string) => page.locator(`.plugins .button::-p-text(${text})`)

test('a plugin is found, installed after confirmation, works in a task, and can be uninstalled', async () => {
  await page.locator('.sidebar ::-p-text(插件)').click()
  await page.locator('.plugins-registry').fill(registry.address)
  await page.locator('.plugins [type="search"]').fill('counter')
  await button('安装').click()
  await page.locator('.host-dialog ::-p-text(发布者：lin)').wait()
  await page.locator('.host-dialog button::-p-text(安装)').click()
  // Installing doesn't activate the plugin yet. The button changes to 停用 once it is active.
  await button('激活').click()
  await button('停用').wait()
  await page.locator('.plugins [type="search"]').fill('counter')
  await button('已安装').wait()

  // Made up of `plugin_`, the id from the manifest and the name of the registered tool.
  const countWords = 'plugin_words_count-words'
  // Chooses by content instead of by index, so additional requests don't shift the script. With
  // the tool offered, the first request gets the call, and a request that contains a result gets
  // the final answer.
  models.play(({ body: { tools = [], messages } }) => {
    if (!tools.some(({ function: { name } }) => name === countWords)) return { text: '没有工具' }
    if (messages.some(({ role }) => role === 'tool'))
      return { text: '一共三个词。', calls: [{ name: 'task_complete', args: {} }] }
    return { calls: [{ name: countWords, args: { text: 'one two three' } }] }
  })
  // Begins a new task each time. In the old one, the earlier tool result would still be among the
  // messages.
  const ask = async () => {
    await page.locator('.sidebar ::-p-text(新增任务)').click()
    await newChat({ path: folder, name: 'shop' })
    await chooseMode(page, '智能体')
    await say('数一数 one two three 有几个词')
  }
  await ask()
  await shown('一共三个词。')
  const answers = models.asked.flatMap(({ body }) => body.messages.filter(({ role }) => role === 'tool'))
  // 'one two three' splits at its spaces into 3 words, counted by the plugin's own code.
  expect(answers[0]?.content).toContain('"words": 3')

  await page.locator('.sidebar ::-p-text(插件)').click()
  await button('卸载').click()
  await page.locator('dialog .button::-p-text(卸载)').click()
  await page.locator('.plugins ::-p-text(还没有安装插件)').wait()
  // The script from above still applies, and answers 没有工具 as soon as the tool is missing from the
  // request.
  await ask()
  await shown('没有工具')
})
