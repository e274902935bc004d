import type { ToolArgs } from './types'

interface ToolUsage {
  examples?: ToolArgs[]
  notes?: string
}

/** Example calls and notes for each tool. The model gets the examples after a call with invalid arguments. */
const TOOL_USAGE: Record<string, ToolUsage> = {
  'shell-exec': {
    examples: [
      { command: 'npm run build', timeout: 120000 },
      { command: 'git status --short && git log --oneline -5' },
    ],
  },
  'code-exec': {
    examples: [{ language: 'javascript', code: 'console.log([3, 1, 2].sort().join(","))' }],
  },
  deploy: { examples: [{}, { platform: 'vercel' }] },
  'http-client': {
    examples: [
      { url: 'https://example.com/api/items' },
      {
        url: 'https://example.com/api/items',
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: '{"name":"示例"}',
      },
    ],
  },
  'image-gen': {
    examples: [{ prompt: '一只坐在窗台上的橘猫，水彩风格', size: '1024x1024', format: 'file' }],
  },
  read_media_file: { examples: [{ path: 'design/home.png' }] },
  'screenshot-page': { examples: [{ url: 'http://localhost:5173' }, { url: 'dist/index.html' }] },
  'docx-generate': {
    examples: [
      {
        title: '项目周报',
        sections: [
          { type: 'heading', level: 1, text: '项目周报' },
          { type: 'heading', level: 1, text: '本周进展' },
          { type: 'paragraph', text: '完成了登录页的开发与自测。' },
          { type: 'list-item', items: ['修复 3 个缺陷', '补充接口文档'] },
          { type: 'table', headers: ['事项', '状态'], rows: [['登录页', '已完成']] },
        ],
      },
    ],
    notes:
      '标题自带的编号（第一条、一、1.1）原样保留；长文档带封面和目录，没有编号的标题自动编为第1章、1.1…。图片的 url 可填文件路径或网址，正文、列表和表格里可写 Markdown 链接和图片。公式写成 $…$，脚注写成 [^1] 并另起一段 [^1]: 内容。',
  },
  'pptx-generate': {
    examples: [
      {
        title: '季度汇报',
        theme: 'blue',
        slides: [
          { type: 'title', title: '季度汇报', subtitle: '产品部' },
          { type: 'content', title: '重点成果', content: ['用户增长 20%', '上线 3 个新功能'] },
          {
            type: 'table',
            title: '关键数据',
            table: {
              headers: ['指标', '数值'],
              rows: [['日活', '1.2 万']],
            },
          },
        ],
      },
    ],
  },
  'xlsx-generate': {
    examples: [
      {
        title: '报价单',
        sheets: [
          {
            name: '报价',
            headers: ['品名', '数量', '单价', '小计'],
            rows: [['键盘', 2, 199, { formula: 'B2*C2', numberFormat: '#,##0.00' }]],
            columnWidths: [16, 8, 10, 12],
            freezeRow: true,
          },
        ],
      },
    ],
  },
  'web-browse': { examples: [{ url: 'https://example.com' }] },
  'file-read': { examples: [{ path: 'src/foo.ts' }, { path: 'docs/readme.md' }] },
  'file-write': { examples: [{ path: 'src/foo.ts', content: '完整文件内容（将覆盖原文件）' }] },
  'file-list': { examples: [{ path: '.' }, { path: 'src', recursive: true }] },
  'file-search': { examples: [{ pattern: '*.ts' }, { path: 'src', pattern: '*.vue' }] },
}

/** Returns the examples of a tool, or else those in its schema. */
export function getToolExamples(name: string, fallback?: unknown): unknown[] {
  const known = usageOf(name)?.examples
  if (known && known.length > 0) return known
  return Array.isArray(fallback) ? fallback : []
}

export function getToolNotes(name: string): string {
  return usageOf(name)?.notes ?? ''
}

function usageOf(name: string): ToolUsage | undefined {
  return Object.hasOwn(TOOL_USAGE, name) ? TOOL_USAGE[name] : undefined
}
