/*
 * Feeds raw tool output to briefFailure and expects the one line that tells the user what went
 * wrong.
 */
import { expect, it } from 'vitest'
import { briefFailure } from './gateReport'

// The third case needs the source line above the caret removed first, or “throw new Error” would
// be taken for the message.
it.each([
  [
    '❌ 构建失败（exit code 1）：\n\n> build\n> node build.js\n\nindex.html: 缺少列表\n',
    '构建没有通过：index.html: 缺少列表',
  ],
  [
    '> tsc\nsrc/a.ts(1,1): error TS2304: x\nsrc/b.ts(1,1): error TS2304: y\nnpm error code 2',
    '构建没有通过：src/a.ts(1,1): error TS2304: x',
  ],
  [
    "/w/build.js:3\n    throw new Error('no title')\n    ^\n\nError: new.md has no title\n    at build (/w/build.js:3:11)",
    '构建没有通过：Error: new.md has no title',
  ],
  [
    '✖ 53 problems (0 errors, 53 warnings)\n# boolean groups\nTypeError: x is undefined\nStatements: 55%',
    '构建没有通过：TypeError: x is undefined',
  ],
])('the user sees the line of %j that names the error', (detail, line) => {
  expect(briefFailure({ deps: { ok: true, detail: '' }, build: { ok: false, detail } })).toBe(line)
  // The same text yields nothing when the build passed and only a minor lint failure is left.
  expect(briefFailure({ build: { ok: true, detail }, lint: { ok: false, detail, isMinor: true } })).toBe('')
})
