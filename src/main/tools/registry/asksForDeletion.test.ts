/*
 * Checks when a user's words count as a wish to delete one particular path. Each row holds the
 * words, a path below `/w/` and the expected answer. The rows that expect false cover negations,
 * exceptions, longer names that merely contain the name, pasted output, and requests to change
 * something inside a file.
 */
import { expect, it } from 'vitest'
import { asksForDeletion } from './asksForDeletion'

it.each([
  ['删除 old.ts，然后整理项目', 'src/old.ts', true],
  ['把 a.ts 和old.ts删掉', 'src/old.ts', true],
  ['删除不再使用的 old.ts', 'src/old.ts', true],
  ['Please delete these files:\n- `src/a.ts`\n- src/old.ts', 'src/old.ts', true],
  ['删除旧报告.docx', '旧报告.docx', true],
  ['清理 web 目录', 'web', true],
  ['删除src/old.ts', 'src/old.ts', true],
  ['删除 /w/src/old.ts', 'src/old.ts', true],
  ['删除 资料/old.ts 和资料/旧表.csv', '资料/old.ts', true],
  ['删除 资料/old.ts 和 资料/旧表.csv', '资料/旧表.csv', true],
  ['先看 old.ts 有没有人用，再删除 old.ts', 'old.ts', true],
  ['不要删除 config.json', 'config.json', false],
  ["Clean up, but don't remove old.ts", 'old.ts', false],
  ['清理项目，以下文件不能删：\n- config.json', 'config.json', false],
  ['删除 src 里的文件，保留 old.ts', 'src/old.ts', false],
  ['除了 old.ts 都删除', 'old.ts', false],
  ['删除 threshold.ts', 'old.ts', false],
  ['删除 old.ts.bak', 'old.ts', false],
  ['删除 src/old.ts', 'src', false],
  ['删除 src/old.ts', 'lib/old.ts', false],
  ['删除旧报告.docx', '报告.docx', false],
  ['删除 a.ts，然后更新 old.ts', 'old.ts', false],
  ['删除登录页并构建。报错如下：\n```\nrm: old.ts\n```', 'old.ts', false],
  ['删除 mysrc/old.ts', 'src/old.ts', false],
  ['整理 old.ts', 'old.ts', false],
  ['删除 `old.ts` 里没用的函数', 'old.ts', false],
  ['从 src/old.ts 删除旧注释', 'src/old.ts', false],
  ['从old.ts删除旧注释', 'old.ts', false],
  ['Remove the unused imports from old.ts', 'old.ts', false],
  ['删除 src 目录下的 old.ts', 'src', false],
  ['删除 src 目录下的 old.ts', 'src/old.ts', true],
])('%s: %s may go: %s', (goal, path, mayGo) => {
  // The path is made absolute here, while most goals name it relatively, so a match depends on how
  // the path ends: `src/old.ts` fits `/w/src/old.ts`, but `lib/old.ts` doesn't.
  expect(asksForDeletion(goal, `/w/${path}`)).toBe(mayGo)
})
