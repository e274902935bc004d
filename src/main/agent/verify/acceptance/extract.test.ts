/*
 * Checks which commands and files are read out of acceptance texts, including their order, the
 * removal of duplicates and the limit of three commands.
 */
import { expect, it } from 'vitest'
import { extractCommands } from './extractCommands'
import { extractFileChecks } from './extractFileChecks'

it.each([
  ['运行 `npx tsc -p tsconfig.json` 无报错', ['npx tsc -p tsconfig.json']],
  ['`npm run build && npm test` 通过', ['npm run build', 'npm test']],
  ['运行 npm run build 通过', ['npm run build']],
  ['npm test passes', ['npm test']],
  ['使用 npm scripts 管理，`git status` 干净', []],
  ['`npm a` `npm b` `npm c` `npm d`', ['npm a', 'npm b', 'npm c']],
])('finds the commands of "%s"', (text, commands) => {
  expect(extractCommands(text)).toEqual(commands)
})

it.each([
  ['README.md 已生成', ['README.md']],
  ['已创建 `src/App.tsx`', ['src/App.tsx']],
  ['`src/App.tsx` 已创建', ['src/App.tsx']],
  ['生成了 报告.docx，并写入: data/a.json', ['data/a.json']],
  ['a.js 文件存在，a.js 已创建', ['a.js']],
  ['页面能打开 a.js', []],
])('finds the files of "%s"', (text, files) => {
  // 报告.docx is not expected, because the pattern for names accepts only ASCII letters, digits and
  // a few signs.
  expect(extractFileChecks(text)).toEqual(files)
})
