import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { utils, write } from '@e965/xlsx'
import JSZip from 'jszip'
import { afterAll, expect, it } from 'vitest'
import { bundledSkills } from '../../../base/program/appFolders'
import { ToolRegistry } from '../../registry/ToolRegistry'
import type { ToolResultRecord } from '../../registry/types'
import { registerDocumentTools } from '../registerDocumentTools'
import { checkOfficeFile } from './checkOfficeFile'
import { summarizeIssues } from './findings'
import { validateMarkdown } from './validateMarkdown'

const folder = await mkdtemp(join(tmpdir(), 'quality-'))
const registry = new ToolRegistry()
registerDocumentTools(registry, async () => ({ dir: folder, fallback: false, fallbackUsed: false }))
afterAll(() => rm(folder, { recursive: true }))

const detailsOf = (text: string, subType?: string) =>
  validateMarkdown(text, subType).map(({ detail }) => detail)
const body = '正文\n正文\n正文\n'

it.each([
  ['# 一\n### 二\n', 'contract', '第 2 行标题层级从 1 级跳到 3 级（"二"），应逐级递进'],
  ['# 一\n#### 二\n', 'general', '第 2 行标题层级从 1 级跳到 4 级（"二"），应逐级递进'],
  ['# 结 论\n# 结论\n', 'general', '重复的一级标题："结论"'],
  ['甲方 乙方\n', 'contract', '合同缺少关键章节: 违约、争议'],
  ['概述\n', 'report', '报告缺少关键章节: 结论'],
  ['# 1.1 研究背景\n甲\n乙\n# 附录\n', 'thesis', '以下章节段落数偏少（<3段）: "1.1 研究背景"(2段)，建议扩充'],
  [
    '首先，然后，最后。收入增长XX%\n',
    'thesis',
    '检测到流水账式过渡词: 首先(×1)、然后(×1)、最后(×1)，建议用逻辑递进替代',
  ],
])('%j as %s', (text, subType, detail) => {
  expect(detailsOf(text.includes('研究背景') ? text : text + body, subType)).toContain(detail)
})

it('accepts a general text with headings of two levels, but not headings alone or a skipped level', () => {
  expect(detailsOf(`# 一\n### 二\n${body}`)).toEqual([])
  const [verdict] = summarizeIssues(validateMarkdown('# 一\n#### 二'))
  expect(verdict).toMatch(/^⚠️ .*\(55 分\)，发现 1 个阻塞问题、1 个重要问题、0 个建议\n[^]*正文字数过少/)
})

it.each([
  ['letter', '各位业主：因线路检修，1月5日停电，敬请谅解。\n\n物业服务中心'],
  ['meeting-minutes', '周例会，张三、李四出席。\n\n- 讨论了一季度的目标\n- 确定了招聘计划'],
  ['ad-copy', '一口清茶，半日闲。'],
  ['report', '# 流程\n如下。\n```mermaid\ngraph TD\n开始 --> 结束\n```'],
  ['resume', '# 基本资料\n- 张三，1990年生\n# 学历\n- 计算机专业，本科'],
])('accepts a short %s', (subType, text) => {
  expect(summarizeIssues(validateMarkdown(text, subType))).toEqual([])
})

it('does not count code and chapter headings without own text as short sections', () => {
  const code = '```bash\n# 安装\nnpm install\n```\n'
  expect(detailsOf(`${code}${body}${code}`)).toEqual([])
  expect(detailsOf(`# 第一章\n## 1.1 背景\n${body}`, 'thesis').join()).not.toContain('第一章')
})

it('reports the issues of a document to the model', async () => {
  const message = async (tool: string, call: object) =>
    ((await registry.executeTool(tool, { title: '名称', ...call })) as ToolResultRecord).message
  const sections = [
    { type: 'heading', level: 1, text: '第一章' },
    { type: 'paragraph', text: '待补充' },
  ]
  expect(await message('docx-generate', { docSubType: 'thesis', sections })).toContain(
    '检测到占位符: "待补充"(×1)',
  )
  const english = ['Abstract', 'Method', 'Results', 'References'].flatMap((text) => [
    { type: 'heading', level: 1, text },
    { type: 'paragraph', text: 'The answer was the same in each of the years.' },
  ])
  expect(await message('docx-generate', { docSubType: 'thesis', sections: english })).not.toContain('校验')
})

const make = async (tool: string, call: object) =>
  ((await registry.executeTool(tool, { title: '文件', ...call })) as ToolResultRecord).path!

it('finds no issues in the formatting of files that the tools create', async () => {
  const chapter = [
    { type: 'heading', level: 1, text: '概述' },
    ...Array(4).fill({ type: 'paragraph', text: '正文。' }),
  ]
  const paths = [
    await make('docx-generate', { docSubType: 'thesis', sections: chapter }),
    await make('xlsx-generate', { sheets: [{ name: '表', headers: ['月份', '金额'], rows: [['一月', 3]] }] }),
    await make('pptx-generate', { slides: [{ title: '一' }, { title: '二', content: ['甲'] }] }),
  ]
  for (const path of paths)
    expect(summarizeIssues(await checkOfficeFile({ path, subType: 'thesis' })), path).toEqual([])
})

it('only checks whether a file opens if it existed before', async () => {
  const path = await make('xlsx-generate', { sheets: [{ name: '表', headers: ['月份'], rows: [] }] })
  expect(await checkOfficeFile({ path, existedBeforeTask: true })).toEqual([])
  const file = await JSZip.loadAsync(await readFile(path))
  file.file('xl/workbook.xml', '<workbook><sheets></workbook>')
  await writeFile(path, await file.generateAsync({ type: 'uint8array' }))
  const [issue] = await checkOfficeFile({ path, existedBeforeTask: true })
  expect(issue?.detail).toContain('xl/workbook.xml 的 XML 已损坏')
})

it("reports a file that doesn't open and a workbook without data", async () => {
  const path = join(folder, '坏.docx')
  await writeFile(path, '<html>not a document</html>')
  expect(summarizeIssues(await checkOfficeFile({ path }))[0]).toContain('无法解析 DOCX 文件')
  const empty = await make('xlsx-generate', { sheets: [{ name: '表', headers: ['月份'], rows: [] }] })
  const details = (await checkOfficeFile({ path: empty })).map(({ detail }) => detail)
  expect(details).toContain('工作表 "表" 仅有表头，缺少数据行')
})

it('names what a plain workbook lacks', async () => {
  const path = join(folder, '素表.xlsx')
  const sheet = utils.aoa_to_sheet([['月份'], ['一月']])
  await writeFile(path, write(utils.book_new(sheet, '表'), { type: 'buffer', bookType: 'xlsx' }) as Buffer)
  expect((await checkOfficeFile({ path })).map(({ detail }) => detail.replace('工作表 "表" ', ''))).toEqual([
    '表头未加粗（0/1 个单元格加粗），应为深蓝底白字加粗',
    '未启用冻结窗格，滚动时表头可能不可见',
    '未启用自动筛选',
    '数据行缺少边框，应为细线边框',
  ])
})

it('accepts the charts that the script of the skill for spreadsheets adds', async () => {
  const sheets = ['明细', 'A & B'].map((name) => ({ name, headers: ['门店', '金额'], rows: [['上海', 3]] }))
  const { path } = (await registry.executeTool('xlsx-generate', { title: '销售', sheets })) as {
    path: string
  }
  const addCharts = createRequire(import.meta.url)(join(bundledSkills(), 'xlsx/addCharts.cjs')) as (
    ...args: [file: string, sheet: string, charts: object[]]
  ) => Promise<void>
  const pie = {
    type: 'pie',
    title: '<占比>',
    categories: '明细!A2:A2',
    series: { 金额: '明细!B2:B2' },
    at: 'AB2',
  }
  await addCharts(path, '明细', [pie, { ...pie, type: 'column' }])
  await addCharts(path, 'A & B', [{ ...pie, type: 'line' }])
  await expect(addCharts(path, '明细', [pie])).rejects.toThrow('已经有图')
  expect(await checkOfficeFile({ path })).not.toContainEqual(
    expect.objectContaining({ severity: 'critical' }),
  )
  const parts = Object.keys((await JSZip.loadAsync(await readFile(path))).files)
  expect(parts.filter((name) => /chart\d|drawing\d/.test(name))).toHaveLength(7)
})
