/*
 * Checks heading numbering and the order of the back matter on documents written as short lists of
 * Markdown-like lines. One helper turns the lines into sections and another turns the results
 * back, so that input and expectation can be compared as plain text.
 */
import { expect, it } from 'vitest'
import { ensureBackMatterOrder, ensureHeadingNumbering } from './headingNumbers'
import type { DocxSection } from '../section'

/** Converts lines such as "## 标题" to headings and all others to paragraphs. */
const sections = (lines: string[]): DocxSection[] =>
  lines.map((line) => {
    // A line without hashes doesn't match, so the empty array leaves `hashes` undefined and the
    // line becomes a paragraph.
    const [, hashes, text] = /^(#+) (.*)$/.exec(line) ?? []
    return hashes ? { type: 'heading', level: hashes.length, text } : { type: 'paragraph', text: line }
  })
const lines = (list: DocxSection[]) =>
  list.map(({ type, level, text }) => (type === 'heading' ? `${'#'.repeat(level!)} ${text}` : text))

// Each case holds the end of the test's name, the given lines and the expected ones. Numbers
// follow the nesting rather than the heading level: "### 细则" directly below chapter 5 becomes 5.1.
// A heading that keeps its own leading digits still counts, so "申请" after "1.5 倍工资" and "2 倍工资"
// becomes 1.3.
it.each([
  [
    'what has no number yet',
    [
      '# 员工手册',
      '# 目录',
      '# 第一章 总则',
      '## 1.1 目的',
      '## 适用范围',
      '### 定义',
      '# 第五章 管理',
      '### 细则',
    ],
    [
      '# 员工手册',
      '# 目录',
      '# 第一章 总则',
      '## 1.1 目的',
      '## 1.2 适用范围',
      '### 1.2.1 定义',
      '# 第五章 管理',
      '### 5.1 细则',
    ],
  ],
  [
    'nothing behind the chapters',
    ['# 论文', '# 摘 要', '# 1 绪论', '# 参考文献', '# 附录A 问卷', '## 3.1 表格'],
    ['# 论文', '# 摘 要', '# 第1章 绪论', '# 参考文献', '# 附录A 问卷', '## 表格'],
  ],
  [
    'sections below a lone title as they are',
    ['# 周报', '## 3. 计划', '正文'],
    ['# 周报', '## 3. 计划', '正文'],
  ],
  [
    'years and amounts are no chapter numbers',
    ['# 2023 年度总结', '# 2024 年度总结', '# 1.5倍增长'],
    ['# 2023 年度总结', '# 第1章 2024 年度总结', '# 第2章 1.5倍增长'],
  ],
  [
    'the clauses of a contract keep the numbers that its text refers to',
    ['# 合同', '# 第一条 期限', '## 1.1 试用期', '# 第二条 报酬'],
    ['# 合同', '# 第一条 期限', '## 1.1 试用期', '# 第二条 报酬'],
  ],
  [
    'so do the articles below a chapter',
    ['# 制度', '# 第一章 总则', '## 第一条 目的', '## （二）范围'],
    ['# 制度', '# 第一章 总则', '## 第一条 目的', '## （二）范围'],
  ],
  [
    'what follows the first chapter, when no title stands above it',
    ['# 第一章 总则', '正文', '# 第二章 职责', '正文', '# 附则'],
    ['# 第一章 总则', '正文', '# 第二章 职责', '正文', '# 第3章 附则'],
  ],
  [
    'on from where an excerpt begins',
    ['# 3 方法', '## 3.1 数据', '## 模型', '# 结果'],
    ['# 第3章 方法', '## 3.1 数据', '## 3.2 模型', '# 第4章 结果'],
  ],
  [
    'the parts of a single chapter as they are',
    ['# 3.1. 选择版本', '## 3.1.1. 稳定版', '# 3.2. 其他发行版'],
    ['# 3.1. 选择版本', '## 3.1.1. 稳定版', '# 3.2. 其他发行版'],
  ],
  [
    'no words away',
    [
      '# 手册',
      '# 加班',
      '## 1.5 倍工资',
      '## 2 倍工资',
      '## 申请',
      '# 12 月值班安排',
      '# 3 天内处理',
      '# 4 考勤',
    ],
    [
      '# 手册',
      '# 第1章 加班',
      '## 1.5 倍工资',
      '## 2 倍工资',
      '## 1.3 申请',
      '# 第2章 12 月值班安排',
      '# 第3章 3 天内处理',
      '# 第4章 考勤',
    ],
  ],
])('numbers %s', (_, given, expected) => {
  expect(lines(ensureHeadingNumbering(sections(given)))).toEqual(expected)
})

// "12 Months in Review" stays as it is: 12 isn't the expected chapter 2, so it counts as part of
// the text, and no second number is put before a leading digit.
it('numbers English chapters without a word such as "Chapter"', () => {
  const given = sections(['# Scope', 'Text', '## Data', '# 12 Months in Review'])
  expect(lines(ensureHeadingNumbering(given, { isEnglish: true }))).toEqual([
    '# 1 Scope',
    'Text',
    '## 1.1 Data',
    '# 12 Months in Review',
  ])
})

it('moves the references and everything after them before the appendix', () => {
  const given = sections(['# 第1章 结论', '# 附录', '表', '# 参考文献', '[1]', '# 致谢'])
  const sorted = ['# 第1章 结论', '# 参考文献', '[1]', '# 致谢', '# 附录', '表']
  expect(lines(ensureBackMatterOrder(given))).toEqual(sorted)
  // Sections already in order must stay unchanged, so that a second pass doesn't swap them back.
  expect(ensureBackMatterOrder(sections(sorted))).toEqual(sections(sorted))
})
