import { basename, extname } from 'node:path'
import { messageOf } from '../../../../shared/result'
import { checkSyntax } from './checkSyntax'
import { findUnbalanced } from './findUnbalanced'
import { findSecrets } from './findSecrets'

/** Something wrong with a file's text; of one kind, the second counts no more than the first. */
export interface Fault {
  kind: string
  text: string
}

const prose = new Set(['.md', '.markdown', '.txt', '.log', '.csv', '.tsv', '.rst'])
const scripts = new Set(['.ts', '.js', '.tsx', '.jsx', '.mjs', '.cjs', '.mts', '.cts'])
/** Comments and trailing commas are usual in these. */
const settings = /^(?:[tj]sconfig.*\.json|\.eslintrc(?:\.json)?|.*\.code-workspace|.*\.jsonc)$/

/** What is sure to keep a file from being read at all. */
async function findSyntaxFaults(path: string, text: string): Promise<Fault[]> {
  const extension = extname(path).toLowerCase()
  if (text.includes('\uFFFD'))
    return [{ kind: 'encoding', text: '文件内容含替换字符 U+FFFD（编码损坏），说明写入过程中字节被截断' }]
  if (scripts.has(extension)) return scriptFaults(basename(path), text)
  if (extension === '.json' || settings.test(basename(path))) return jsonFaults(path, text)
  return extension === '.vue' ? vueFaults(text) : []
}

/** What an edit may not bring in: code that can't be read, or words in the place of code that was there. */
export async function findEditFaults(path: string, text: string): Promise<Fault[]> {
  return [...findMarks(gaps, path, text), ...(await findSyntaxFaults(path, text))]
}

/** All that is wrong with a file that was written whole. */
export async function findFaults(path: string, text: string): Promise<Fault[]> {
  const extension = extname(path).toLowerCase()
  const faults = [...findMarks([...gaps, ...openEnds], path, text), ...(await findSyntaxFaults(path, text))]
  if (!prose.has(extension) && !scripts.has(extension)) faults.push(...findUnbalanced(extension, text))
  if (faults.length > 0) return faults
  const secrets = findSecrets(text)
  if (secrets.length === 0) return []
  const list = secrets.join('；')
  return [
    {
      kind: 'secret',
      text: `检测到敏感信息硬编码：${list}。请改为从环境变量或配置文件读取，不要把真实密钥写入源码。`,
    },
  ]
}

interface Mark {
  mark: RegExp
  fault: string
  isCode?: true
}

function findMarks(marks: Mark[], path: string, text: string): Fault[] {
  const isProse = prose.has(extname(path).toLowerCase())
  const found = marks.filter(({ mark, isCode }) => mark.test(text) && !(isCode && isProse))
  return found.map(({ fault }) => ({ kind: fault, text: fault }))
}

/** What stands in place of code. A manual may show an example that leaves something out. */
const gaps: Mark[] = [
  { mark: /\.{3}\s*existing\s*code/i, fault: '包含 "... existing code" 占位符' },
  { mark: /\.{3}\s*rest\s*of\s*code/i, fault: '包含 "... rest of code" 占位符' },
  { mark: /^[^\S\n]*\/\/\s*\.{3}[^\S\n]*$/m, fault: '包含 "// ..." 占位符', isCode: true },
  {
    mark: /\/\*[^*]*\bremaining (?:code|functions?|methods?|parts?|logic)\b/i,
    fault: '包含 "remaining code" 注释占位符',
  },
  {
    mark: /(?:\/\/|#|\/\*)[^\n]*(?:其余|其他|剩余|原有)(?:的)?(?:代码|逻辑|内容|方法|部分)[^\n]*(?:不变|省略|同上)/,
    fault: '包含 "其余代码不变" 占位符',
    isCode: true,
  },
]

const openEnds: Mark[] = [
  { mark: /(?<!:)\/\/\s*TODO\b/, fault: '包含未完成的 TODO' },
  { mark: /(?<!:)\/\/\s*FIXME\b/, fault: '包含未完成的 FIXME' },
]

async function scriptFaults(name: string, text: string): Promise<Fault[]> {
  const fault = await checkSyntax({ name, text, isSettings: false })
  return fault ? [{ kind: 'syntax', text: `语法错误：${fault.slice(0, 200)}` }] : []
}

async function jsonFaults(path: string, text: string): Promise<Fault[]> {
  const name = basename(path)
  if (settings.test(name) || path.includes('.vscode')) {
    const fault = await checkSyntax({ name, text, isSettings: true })
    return fault ? [{ kind: 'syntax', text: `JSON 语法错误：${fault}` }] : []
  }
  try {
    JSON.parse(text.replace(/^\uFEFF/, ''))
    return []
  } catch (error) {
    const reason = messageOf(error).slice(0, 200)
    return [
      {
        kind: 'syntax',
        text: `JSON 语法错误：${reason}（注意：JSON 只允许半角双引号，键与字符串必须用 "，且不能有尾逗号）`,
      },
    ]
  }
}

async function vueFaults(text: string): Promise<Fault[]> {
  const has = (tag: string) => new RegExp(`^<${tag}[\\s>]`, 'm').test(text)
  const isOpen = (tag: string) => has(tag) !== text.includes(`</${tag}>`)
  const problems = [
    !has('template') &&
      !has('script') &&
      '缺少 <template> 或 <script> 根标签（Vue 单文件组件至少需要其中一个）',
    ...['template', 'script', 'style'].map((tag) => isOpen(tag) && `<${tag}> 标签未成对闭合`),
  ].filter(Boolean)
  if (problems.length > 0)
    return [
      {
        kind: 'syntax',
        text: `Vue 组件结构错误：${problems.join('；')}。请包含完整的 <template>...</template> 与 <script>...</script>（<style> 可选）结构，否则 vite 会报 "does not contain a template or script"——之前反复重写仍失败就是漏了这些根标签。`,
      },
    ]
  const scripts = [...text.matchAll(/^<script\b([^>]*)>([^]*?)^<\/script>/gm)]
  for (const [, attributes = '', code = ''] of scripts) {
    const language = /lang=["']?(\w+)/.exec(attributes)?.[1] ?? 'js'
    const faults = await scriptFaults(`script.${language}`, code)
    if (faults.length > 0) return faults
  }
  return []
}
