import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ModelRequest, Turn } from '../modelService'

/** A small shop's folder, a goal for it, and the scripted model answers that achieve it. */

export const goal = '给我的茶叶店做一个首页，价格按价目表来，旧页面不要了，再写一页开业通知'

const prices = '品名,单价\n龙井,128\n普洱,96\n铁观音,88\n'

export function makeShop(home: string): { path: string; name: string } {
  const path = join(home, '茶叶小店')
  mkdirSync(path)
  const test = 'node --test'
  writeFileSync(
    join(path, 'package.json'),
    `${JSON.stringify({ type: 'module', scripts: { test } }, null, 2)}\n`,
  )
  writeFileSync(join(path, '价目表.csv'), prices)
  writeFileSync(join(path, '旧首页.html'), '<h1>建设中</h1>\n')
  return { path, name: '茶叶小店' }
}

const homePage = `<!doctype html>
<html lang="zh">
  <title>山间茶铺</title>
  <link rel="stylesheet" href="style.css">
  <h1>山间茶铺</h1>
  <p>当季新茶，产地直发。</p>
  <ul>
    <li>龙井 <b>¥128</b></li>
    <li>普洱 <b>¥96</b></li>
    <li>铁观音 <b>¥88</b></li>
  </ul>
</html>
`
const style = 'body {\n  max-width: 640px;\n  margin: 48px auto;\n  font-family: serif;\n}\n'

const total = (sum: string) => `/** 一单的总价，满 200 减 20。 */
export function totalOf(prices) {
  const sum = prices.reduce((sum, price) => sum + price, 0)
  return ${sum}
}
`
const totalTest = `import assert from 'node:assert'
import test from 'node:test'
import { totalOf } from './total.js'

test('满 200 减 20', () => {
  assert.equal(totalOf([96, 88]), 184)
  assert.equal(totalOf([128, 96]), 204)
})
`

const requirement = (title: string, description: string, priority: string, ...files: string[]) => ({
  title,
  description,
  priority,
  steps: files.map((file) => ({ action: `写好 ${file}`, verification: `${file} 存在`, targetFiles: [file] })),
})

const analysis = {
  understanding: '茶叶店要一个能直接打开的首页，价格与价目表一致',
  requirements: [
    requirement('首页', '列出三种茶和价格', 'high', 'index.html', 'style.css'),
    requirement('算总价', '满 200 减 20，并有测试', 'medium', 'total.js', 'total.test.js'),
    requirement('收拾旧页面', '删掉不再用的旧首页', 'low'),
    requirement('开业通知', '一页 Word 文档', 'medium'),
  ],
}

const write = (path: string, content: string) => ({ name: 'file-write', args: { path, content } })
const run = (command: string) => ({ name: 'shell-exec', args: { command } })
const done = { name: 'task_complete', args: {} }

const sections = [
  { type: 'paragraph', text: '山间茶铺将于本周六上午九点开业，欢迎来喝一杯当季的新茶。' },
  { type: 'heading', level: 1, text: '开业价格' },
  {
    type: 'table',
    headers: ['品名', '单价（元）'],
    rows: [
      ['龙井', '128'],
      ['普洱', '96'],
      ['铁观音', '88'],
    ],
  },
  { type: 'paragraph', text: '开业当天，满 200 元减 20 元。' },
]

/** The model's turns for each requirement. */
const turns: Record<string, Turn[]> = {
  首页: [
    {
      reasoning: '价格要与价目表一致，先读一遍，再动手写页面。',
      text: '先看看价目表里有哪些茶。',
      calls: [{ name: 'file-read', args: { path: '价目表.csv' } }],
    },
    {
      text: '三种茶，价格都齐了。写首页和样式。',
      calls: [write('index.html', homePage), write('style.css', style)],
    },
    { text: '首页写好了，双击 `index.html` 就能打开。', calls: [done] },
  ],
  算总价: [
    {
      text: '把算总价的函数和它的测试一起写好。',
      calls: [write('total.js', total('sum > 200 ? sum * 0.9 : sum')), write('total.test.js', totalTest)],
    },
    { text: '跑一遍测试。', calls: [run('npm test')] },
    {
      text: '测试没有通过：优惠是减 20 元，不是打九折。改过来。',
      calls: [write('total.js', total('sum >= 200 ? sum - 20 : sum'))],
    },
    { text: '再跑一遍。', calls: [run('npm test')] },
    { text: '测试通过，满 200 减 20 算对了。', calls: [done] },
  ],
  收拾旧页面: [
    { text: '旧首页不再用了，删掉它。', calls: [{ name: 'file-delete', args: { path: '旧首页.html' } }] },
    { text: '旧页面处理完了。', calls: [done] },
  ],
  开业通知: [
    {
      text: '最后写开业通知。',
      calls: [{ name: 'docx-generate', args: { title: '开业通知', sections } }],
    },
    {
      text: '都做好了。\n\n| 品名 | 单价 |\n|---|---:|\n| 龙井 | ¥128 |\n| 普洱 | ¥96 |\n| 铁观音 | ¥88 |\n\n以后改价格，告诉我一声就行。',
      calls: [done],
    },
  ],
}

const about =
  '这是一次**演示**：我不是真的模型，话和事都照脚本来。\n\n下面写好了一个目标，按回车发送，就能看着它做完：先选要做哪些事，删除旧页面时会请你确认。要做自己的事，请在下面换成一个真的模型。'

/** Answers requests like a model with this single goal, slowly enough to follow. */
export function answerForShop({ body: { tools = [], messages } }: ModelRequest): Turn {
  const pace = { wait: 600, piecesPerSecond: 12, pieceLength: 3 }
  const begin = messages.findLastIndex(({ content }) => /【当前需求/.test(String(content)))
  if (begin < 0 && tools.length === 0 && String(messages[0]?.content).includes('"requirements"'))
    return { text: JSON.stringify(analysis), reasoning: '有四件事：首页、算总价、旧页面、通知。', wait: 600 }
  const title = /】(\S+)/.exec(String(messages[begin]?.content))?.[1] ?? ''
  const round = messages.slice(begin).filter(({ role }) => role === 'assistant').length
  const turn = turns[title]?.[round]
  return { ...pace, ...(turn ?? { text: about }) }
}
