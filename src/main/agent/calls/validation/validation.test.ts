/*
 * Tests the checks of written files against a temporary folder that all tests share. Pure checks
 * get a name and a text, while those that compare versions first write through changeFile, whose
 * backupId leads them to the earlier content. The linter tests put small fake programs where the
 * real ones would be installed, so they need neither ESLint nor TypeScript in that folder.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import { extname, join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { sandboxState } from '../../../tools/commands/sandbox/sandbox'
import { changeFile } from '../../../workspace/history/changeFile'
import { initFileBackupService } from '../../../workspace/history/FileBackupService'
import { checkWrittenFile } from './checkWrittenFile'
import { findFileErrors } from './findFileErrors'
import { findMissingImports } from './findMissingImports'
import { findSuspiciousChanges } from './findSuspiciousChanges'
import { findUnbalanced } from './findUnbalanced'
import { runProjectLinters } from './runProjectLinters'

let folder: string
beforeAll(() => {
  // The temporary folder may be a symbolic link, as on macOS, so its real path is used throughout.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'validation-')))
  initFileBackupService()
})
afterAll(() => rmSync(folder, { recursive: true }))
const at = (name: string) => join(folder, name)

/**
 * Brackets and quotes in the docstring, the string and the comment must not count, and // is a
 * division here, not a comment.
 */
const python = `"""Don't (count"""\ndef f(a='[', b={"x": 1}):  # it's (fine\n    return a // 2\n`
/**
 * Has a lifetime, a raw string with a bracket, a bracket as a character and an escaped quote.
 */
const rust = `fn f<'a>(x: &'a str) -> char { if x == r#"{"# { '(' } else { '\\'' } }\n`
/**
 * The replacement leaves url(a.png), so the } in the string is the only bracket that would upset a
 * plain count.
 */
const css = `a::after { content: "}"; background: url(a(b.png) }\n`.replace('a(b', 'a')
const settings = `{\n  // like tsc --init writes it\n  "compilerOptions": { "strict": true, },\n}\n`
/**
 * The inner template is indented, so it isn't taken for a root tag.
 */
const vue = `<template>\n  <template #x><p/></template>\n</template>\n<script setup lang="ts">\nconst a: number = 1\n</script>\n`

/**
 * For each name used here at most one of the two checks applies: brackets are counted only for
 * languages that findFileErrors doesn't parse.
 */
const faultsIn = async (name: string, text: string) => [
  ...(await findFileErrors(name, text)).map((fault) => fault.text),
  ...findUnbalanced(extname(name), text),
]

it.each([
  ['a.py', python],
  ['a.rs', rust],
  ['a.css', css],
  ['tsconfig.json', settings],
  ['a.vue', vue],
  ['a.ts', readFileSync(new URL('./checkSyntax.ts', import.meta.url), 'utf8')],
  ['a.js', '#!/usr/bin/env node\nconst r = /[(]/\nmodule.exports = r\n'],
])('finds no errors in a valid %s, but in a truncated one', async (name, text) => {
  expect(await faultsIn(name, text)).toEqual([])
  // The Vue text loses its closing script tag and the value before it. The JavaScript text ends
  // within its regular expression, and the others lose their last closing brace.
  const cut =
    name === 'a.vue' ? text.slice(0, -12) : text.slice(0, text.lastIndexOf(name === 'a.js' ? ']' : '}'))
  // Python loses the parenthesis that closes its parameters instead.
  expect(await faultsIn(name, name === 'a.py' ? python.replace('):', ':') : cut)).not.toEqual([])
})

it('accepts a Vue component whose parts are in other files', async () => {
  expect(await faultsIn('a.vue', '<template src="./a.html" />\n<script src="./a.ts" />\n')).toEqual([])
})

// The type annotation is an error only because the file is named .js, and the Vue case shows that
// lines are counted from the start of the file, not of the script.
it.each([
  ['a.json', '{"a": 1,}', 'JSON 语法错误'],
  ['a.js', 'const a = 1\nconst a = 2\n', '第 1 行'],
  ['a.mjs', 'function f() {\n  await g()\n}\n', '第 2 行'],
  ['a.js', 'let n: number = 1\n', '第 1 行'],
  ['a.vue', '<div>hi</div>\n', '缺少 <template> 或 <script> 根标签'],
  ['a.vue', '<template>\n</template>\n<script>\nconst = 1\n</script>\n', '语法错误：第 4 行'],
])('%s with %j: %s', async (name, text, fault) => {
  expect((await faultsIn(name, text)).join()).toContain(fault)
})

async function write(name: string, text: string, isEdit: boolean) {
  // The change is already on disk when it is checked, and the backupId identifies the state to
  // return to.
  const { backupId } = await changeFile(at(name), { taskId: 't' }, () => ({ text }))
  return checkWrittenFile({ path: at(name), backupId: backupId!, isEdit })
}

it('undoes an edit that breaks a file, but accepts edits of a file that was already invalid', async () => {
  expect(await write('b.json', '{"a": 1}', false)).toBeUndefined()
  expect(await write('b.json', '{"a": }', true)).toMatchObject({ rolledBack: true })
  expect(readFileSync(at('b.json'), 'utf8')).toBe('{"a": 1}')
  // Written directly, so the file is invalid before the edit and the edit isn't to blame.
  writeFileSync(at('broken.json'), '{{')
  expect(await write('broken.json', '{', true)).toBeUndefined()
  // A whole new file stays on disk despite its error; only edits are undone.
  expect(await write('new.json', '{', false)).toMatchObject({ rolledBack: false })
  expect(readFileSync(at('new.json'), 'utf8')).toBe('{')
})

it.each([
  ['.env', 'DB_PASSWORD="hunter22"\n', []],
  ['compose.yml', 'environment:\n  PASSWORD: "hunter22"\n', []],
  ['login.ts', '// TODO: 以后再写\nconst password = "hunter22"\n', ['疑似硬编码密码（1 处）']],
  [
    'f.ts',
    'function f() {\n  // ... 其余代码不变\n  return 1\n}\n',
    [expect.stringContaining('其余代码不变')],
  ],
  ['a.txt', 'ab\uFFFD', [expect.stringContaining('U+FFFD')]],
])('%s may contain %j, and suspicious parts are reported once', async (name, text, suspiciousChanges) => {
  const put = (text: string) => changeFile(at(name), { taskId: 't' }, () => ({ text }))
  const tell = async (text: string) =>
    findSuspiciousChanges({ path: at(name), isEdit: false, backupId: (await put(text)).backupId! })
  await put('// 1\n')
  expect(await write(name, text, true)).toBeUndefined()
  // Restores the harmless content. Otherwise the text from the write above would count as already
  // there, and nothing would be reported.
  await put('// 1\n')
  expect(await tell(text)).toEqual(suspiciousChanges)
  // Now the previous version has the same suspicious part, so it isn't reported again.
  expect(await tell(`${text}// 2\n`)).toEqual([])
})

it('reports when most of a long file was removed', async () => {
  const put = (text: string) => changeFile(at('long.md'), { taskId: 't' }, () => ({ text }))
  // The final line break adds an empty line, so 99 repeats count as 100 lines and 9 as 10. That is
  // above the minimum of 60 and below half of 100.
  await put('- a\n'.repeat(99))
  const { backupId = '' } = await put('- a\n'.repeat(9))
  expect(await findSuspiciousChanges({ path: at('long.md'), isEdit: false, backupId })).toEqual([
    '文件从 100 行减到了 10 行',
  ])
})

it('reports imports of missing files', () => {
  mkdirSync(at('part'))
  for (const name of ['x.ts', 'part/index.tsx', 'data.json']) writeFileSync(at(name), '')
  const text = `import x from './x.js'\nimport './part'\nimport d from './data.json'\nimport {\n  gone,\n} from './gone'\n`
  expect(findMissingImports(at('main.ts'), text)).toEqual([
    "引用缺失：第 6 行引用的本地模块 './gone' 在磁盘上找不到对应文件（请检查相对路径与文件名拼写）",
  ])
  mkdirSync(at('net'))
  for (const name of ['net/tcp.rs', 'part/mod.rs']) writeFileSync(at(name), '')
  // tcp is found in the folder named after net.rs and part as part/mod.rs, which leaves only udp.
  expect(findMissingImports(at('net.rs'), 'pub mod tcp;\nmod part;\nmod udp;\n')).toHaveLength(1)
})

it("reports errors of the project's type checker only for the written files", async () => {
  const compiler = at('node_modules/typescript/lib')
  mkdirSync(compiler, { recursive: true })
  const lines = ["new.ts(1,1): error TS2304: Cannot find name 'x'.", 'old.ts(1,1): error TS1: old']
  // Like the real compiler, it exits with a failure code when it prints errors, which must not
  // discard the output.
  writeFileSync(join(compiler, 'tsc.js'), `console.log(${JSON.stringify(lines.join('\n'))}); process.exit(2)`)
  // Without this file the type check is skipped.
  writeFileSync(at('tsconfig.json'), '{}')
  expect(await runProjectLinters([at('new.ts')], folder)).toEqual([`TS: ${lines[0]}`])
})

it('runs linters in the sandbox, because the task could have written their configuration', async (context) => {
  context.skip(!(await sandboxState()).isOn, 'this system has no sandbox')
  const project = at('linted')
  mkdirSync(join(project, 'node_modules/eslint/bin'), { recursive: true })
  // Lies outside the project, where a sandboxed program may not write. The process ID keeps
  // parallel runs apart.
  const outside = join(userInfo().homedir, `.linter-test-${process.pid}`)
  const report = [{ filePath: join(project, 'a.js'), messages: [{ severity: 2, line: 1, message: 'no' }] }]
  // The refused write is caught so that the report still appears. The outer stringify makes a
  // string literal of the JSON that the program prints.
  const linter = `try { require('fs').writeFileSync('${outside}', '') } catch {}
    console.log(${JSON.stringify(JSON.stringify(report))})`
  writeFileSync(join(project, 'node_modules/eslint/bin/eslint.js'), linter)
  expect(await runProjectLinters([join(project, 'a.js')], project)).toEqual(['ESLint: a.js:1 no'])
  expect(existsSync(outside)).toBe(false)
})
