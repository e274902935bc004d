/*
 * Checks which words of a request survive in the file name.
 */
import { expect, it } from 'vitest'
import { intentToFilename } from './intentToFilename'

// The last row has 52 characters: the cut at 50 leaves two underscores, which are trimmed.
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
