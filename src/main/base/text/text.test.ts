import { expect, it } from 'vitest'
import { intentToFilename } from '../../tools/documents/intentToFilename'
import { extractJsonParseError, isNpmErrorLog } from '../../tools/files/npmErrors'
import { detectPlaceholderArg } from '../../tools/files/placeholderArg'

it.each([
  ['帮我写一份关于新能源汽车的报告', '关于新能源汽车'],
  ['请 生成 一个 员工考勤表', '员工考勤表'],
  ['出一份年度预算方案，要Excel格式', '年度预算方案'],
  ['出差报告', '出差报告'],
  ['写周报', '周报'],
  ['产品路线图，格式为PPT', '产品路线图'],
  ['第三季度销售数据分析，包含图表、结论', '第三季度销售数据分析'],
  ['对比A/B: 测试?', '对比A_B_ 测试_'],
  ['写一个', '文档'],
  ['  \n ', '文档'],
  ['标题\n正文', '标题'],
  [`${'长'.repeat(48)}__后来`, '长'.repeat(48)],
])('names the file of %j %s', (text, name) => {
  expect(intentToFilename(text)).toBe(name)
})

it.each([
  ['...', '仅由点号/省略号构成（如 "..."）："..."'],
  [' TODO ', '占位词："TODO"'],
  ['.........', '占位词："........."'],
  ['N/A', '空值字面量："N/A"'],
  ['  ', '为空'],
  ['npm run dev', null],
  ['略'.repeat(81), null],
  [undefined, null],
])('judges the argument %j', (value, label) => {
  expect(detectPlaceholderArg(value)).toBe(label)
})

it.each([
  [
    'npm ERR! Invalid package.json: JSON.parse Unexpected token } in JSON at position 42 while parsing near "{ a }"',
    { file: 'package.json', position: 42, kind: 'syntax', near: '{ a }' },
  ],
  [
    '/p/tsconfig.json: Unexpected end of JSON input at position 7',
    { file: '/p/tsconfig.json', position: 7, kind: 'eof' },
  ],
  [
    'a.json Bad control character in string literal at position 3',
    { file: 'a.json', position: 3, kind: 'control-char' },
  ],
  ['Unexpected token at position 3 in a.json', undefined],
  ['x'.repeat(300_000), undefined],
])('reads a parse error', (text, info) => {
  expect(extractJsonParseError(text)).toEqual(info)
})

it.each([
  ['~/.npm/_logs/', true],
  ['/p/2024-debug-0.log', true],
  ['npm-error.log', true],
  ['/p/eresolve-report.txt', true],
  ['/p/.npm/_logs.txt', false],
  ['/p/debug.log', false],
])('knows npm logs: %s', (path, isLog) => {
  expect(isNpmErrorLog(path)).toBe(isLog)
})
