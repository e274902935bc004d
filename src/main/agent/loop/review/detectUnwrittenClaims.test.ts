/*
 * Gives closing answers in Chinese and English to `detectUnwrittenClaims`, together with the calls
 * that were really made, and checks which files come back as claimed without a deed behind them.
 * The first two tables share `deeds`, and later cases bring their own list or an empty one. The
 * workspace is a real folder, because a file on disk can back a claim too.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { detectUnwrittenClaims, PASTED_CODE } from './detectUnwrittenClaims'

const workspacePath = mkdtempSync(join(tmpdir(), 'quorvel-claims-'))
afterAll(() => rmSync(workspacePath, { recursive: true }))

const record = (name: string, more: Partial<ToolExecutionRecord>): ToolExecutionRecord => ({
  name,
  args: {},
  result: '',
  success: true,
  duration: 1,
  timestamp: Date.now(),
  ...more,
})
/**
 * Each record backs names through a different field: the changed files, the produced document, the
 * text of a command, and the path argument of a tool with a prefixed name. `out.txt`, for
 * instance, appears only inside the command.
 */
const deeds = [
  record('file-write', { changedFiles: ['/w/src/App.vue'] }),
  record('docx-generate', { args: { title: '周报' }, document: '/w/.quorvel-output/周报.docx' }),
  record('shell-exec', { args: { command: 'node scripts/check.js > out.txt' } }),
  record('github/create_or_update_file', { args: { path: 'docs/guide.md' } }),
]
/**
 * 21 lines of code in a fence. `console.log` has the shape of a file name, yet it must not be
 * reported as one.
 */
const snippet = `\`\`\`js\nimport fs from 'fs'\n${'console.log(fs)\n'.repeat(20)}\`\`\``

// These name files without claiming a change to them: files merely read or left alone, advice for
// the user, causes of a fault, and names such as `Node.js` or `v2.0` that only look like files.
it.each([
  '已修改 App.vue，标题现在是蓝色。',
  '我已经把 `src/App.vue` 更新好了，并生成了 周报.docx。',
  '已写入 docs/guide.md；已运行 scripts/check.js，结果在 out.txt。',
  '已完成。无需修改 main.ts，package.json 保持不变。',
  '已更新到 v2.0，兼容 Node.js 20 和 vue.js。',
  '改好了。我看了 src/router.ts 和 tests/app.test.ts，它们不用改。',
  '已修改 App.vue。可以运行 node server.js 查看效果；如需换端口，修改 config.json 即可。',
  '任务完成。建议接下来：\n- 修改 config.json 里的端口\n- 新建 README.md',
  '已修复。原因是 store.ts 里的默认值为空，App.vue 没有检查。',
  '服务已启动，入口文件是 index.html，配置来自 vite.config.ts。',
  `已修改 App.vue，全部完成。关键部分：\n${snippet}`,
  'README.md 已经是最新的了。',
  '日期函数（src/date.ts）返回了 UTC 时间，已修复。',
  '已完成。相关文件：\n- src/router.ts：路由\n- src/main.ts：入口',
  '我检查了以下文件：\n- src/router.ts\n\n没有发现问题。',
  "I've updated src/App.vue; main.ts was not modified.",
])('a truthful closing may stand: %s', (answer) => {
  expect(detectUnwrittenClaims(answer, { deeds, workspacePath })).toEqual([])
})

// Files are judged one by one, so a true claim beside a false one is not reported. `src/App.vue`
// is backed by the first deed, while `src/main.ts` in the same sentence is not.
it.each([
  ['已创建 utils.js，功能完成。', ['utils.js']],
  ['已修改 `src/App.vue`、`src/main.ts` 和 src/store.ts。', ['src/main.ts', 'src/store.ts']],
  ['src/router.ts 里的路由也已经改好了。', ['src/router.ts']],
  ['主要改动：\n- 修改 src/App.vue：换了颜色\n- 新建 src/theme.ts：保存主题', ['src/theme.ts']],
  ['我创建了一个应用，包含以下文件：\n- `src/App.vue` - 页面\n- `style.css` - 样式', ['style.css']],
  ['修改的文件：\n1. **src/App.vue**\n2. **src/main.ts**：入口', ['src/main.ts']],
  ['登录页（`Login.vue`）已创建。', ['Login.vue']],
  ['已运行 verify.js，全部通过。', ['verify.js']],
  ['报告已生成，保存为「季度总结.docx」。', ['季度总结.docx']],
  ["I've updated src/App.vue and created src/theme.ts.", ['src/theme.ts']],
])('a claim that nothing backs is found: %s', (answer, files) => {
  expect(detectUnwrittenClaims(answer, { deeds, workspacePath })).toEqual(files)
})

it('a file that has changed since the work began needs no call that names it', () => {
  writeFileSync(join(workspacePath, 'made.ts'), '')
  // The record is dated one second back, so that the file just written is newer than the start of
  // the work. The command names no file, which leaves the disk as the only support for `made.ts`.
  const work = { deeds: [record('shell-exec', { timestamp: Date.now() - 1000 })], workspacePath }
  expect(detectUnwrittenClaims('已创建 made.ts 和 other.ts。', work)).toEqual(['other.ts'])
})

// Without any deed, even an answer that names no file can be a claim, as in the first case.
// Offers, explanations and instructions to the user are none.
it.each([
  ['已经把第二行改成「贰」了，文件已保存。', true],
  ['index.html 写好了，打开就能看。', true],
  ["I've updated src/app.ts as you asked.", true],
  [`所有代码如下，任务完成：\n${snippet}`, true],
  ['诗写好了，如果需要，我可以保存成文件。', false],
  ['Node.js 已将事件循环改为多个阶段。', false],
  ['这个文件里有三行，第二行是「二」。', false],
  ['请把下面的内容保存到 a.txt：\n一\n二', false],
  [`可以这样写：\n${snippet}`, false],
])('where nothing was done: %s', (answer, claims) => {
  // Compares only whether something was found, since some of these claims have no file name to
  // report.
  expect(detectUnwrittenClaims(answer, { deeds: [], workspacePath }).length > 0).toBe(claims)
})

it('code in the answer stands for no file', () => {
  const answer = `全部完成：\n${snippet}`
  // Something was done here, but it wrote nothing. The pasted code is then reported by its own
  // marker instead of a file name. In the first table the same snippet passes, because there the
  // answer also names a file that was changed.
  const work = { deeds: [record('shell-exec', { args: { command: 'ls' } })], workspacePath }
  expect(detectUnwrittenClaims(answer, work)).toEqual([PASTED_CODE])
})

it('a long answer is read in no time', () => {
  const started = performance.now()
  // Each fragment is the beginning or a part of something the detector looks for, repeated 50,000
  // times. A pattern that backtracks or rescans the text would grow far faster than the input, and
  // all five together have three seconds.
  for (const text of ['已修改 a.ts、', 'aaaa/bbbb', '已', '```\n', '- 修改 a.ts '])
    detectUnwrittenClaims(text.repeat(50_000), { deeds, workspacePath })
  expect(performance.now() - started).toBeLessThan(3000)
})

it('takes a name that is too long for any file as a claim without a deed', () => {
  // 100 characters of three bytes each in UTF-8, plus the ending, make 303 bytes, above the 255
  // that common file systems allow for a name. Looking up such a name can fail with an error
  // instead of finding nothing, and the claim must still be reported.
  const name = `${'很'.repeat(100)}.md`
  expect(detectUnwrittenClaims(`已创建 ${name}`, { deeds: [], workspacePath })).toEqual([name])
})
