/*
 * Turns tool calls, their statuses and their results into Chinese text. For details, each field's
 * value is first converted to text, and an empty text is the signal to drop the field. Names
 * without a Chinese label are shown as they are, so a new field appears even before it gets an
 * entry in the table.
 */
import { describeCallTarget } from '../../../../../shared/agent/describeCallTarget'
import type { AgentStep } from '../../../../../shared/agent/events'
import type { ToolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import { isRecord } from '../../../../../shared/record'
import type { ToolDisplay } from '../../../../../shared/tools'

/** Describes a tool call for the user: the action, its target and its purpose. */
export function describeCall({
  metadata,
}: AgentStep): ToolDisplay & { object: string; purpose: string | undefined } {
  const { toolName = '', display, args = {}, cwd, toolPurpose: purpose } = metadata
  // The order of the spread matters: `display` replaces the generic icon and the bare tool name,
  // but can't replace the target or the purpose.
  return { icon: 'Settings2', label: toolName, ...display, object: describeCallTarget(args, cwd), purpose }
}

/** Returns whether the call runs a command line, with any tool. */
export const isCommand = ({ metadata }: AgentStep): boolean =>
  metadata.display?.icon === 'Terminal' &&
  typeof metadata.args?.command === 'string' &&
  metadata.args.command.trim() !== ''

/** Successful calls have no status text. */
type ShownStatus = Exclude<ToolCardStatus, 'success'>

/**
 * The record type requires a text for each status except success, so a newly added status doesn't
 * compile until it has one here and in the command texts.
 */
export const statusTexts: Record<ShownStatus, string> = {
  running: '执行中...',
  error: '执行失败',
  rejected: '未执行',
  'skipped-by-user': '已跳过',
  interrupted: '已中断（任务已结束，未返回结果）',
}

/** The status texts of commands. */
export const commandStatusTexts: Record<ShownStatus, string> = {
  running: '运行中',
  error: '失败',
  rejected: '已拦截',
  'skipped-by-user': '已跳过',
  interrupted: '已中断',
}

/**
 * Used for fields and also for the members of count objects. Several names may share a label, as
 * `counts` and `total` do.
 */
const labels: Record<string, string> = {
  author: '作者',
  body: '正文',
  caseSensitive: '区分大小写',
  checked: '检查过',
  code: '代码',
  command: '命令',
  content: '内容',
  counts: '数量',
  created: '新建',
  cwd: '文件夹',
  dependencyPreview: '相关文件',
  depth: '最深几层',
  detail: '说明',
  diagnostics: '问题',
  docSubType: '文书类型',
  encoding: '编码',
  endLine: '到第几行',
  engine: '服务',
  entries: '文件',
  error: '问题',
  errors: '错误',
  exitCode: '退出码',
  filename: '文件名',
  filePath: '文件',
  files: '文件',
  followRedirects: '跟随跳转',
  format: '格式',
  formatOverrides: '排版',
  glob: '范围',
  headers: '标头',
  height: '高度',
  hints: '建议',
  ignore_globs: '不看',
  images: '图片',
  infos: '提示',
  language: '语言',
  length: '字数',
  limit: '最多',
  line: '第几行',
  lines: '行数',
  matches: '找到',
  message: '说明',
  method: '方式',
  n: '张数',
  need: '需要你',
  newString: '改为',
  nextOffset: '接下来从第几行',
  note: '说明',
  notes: '说明',
  offset: '从第几行',
  oldString: '原文',
  output: '输出',
  outputPath: '位置',
  patch: '改动',
  path: '位置',
  pattern: '查找',
  platform: '平台',
  prompt: '画面',
  purpose: '目的',
  query: '查找',
  recursive: '含子文件夹',
  replace: '替换原文件',
  replaceAll: '全部替换',
  replaced: '替换几处',
  sections: '内容',
  sheetCount: '工作表',
  sheets: '工作表',
  shownImages: '图片',
  size: '大小',
  skipChecks: '不做检查',
  slideCount: '幻灯片',
  slides: '幻灯片',
  slug: '技能',
  startLine: '从第几行',
  status: '状态',
  stderr: '错误输出',
  stdout: '输出',
  style: '风格',
  symbol: '名称',
  tasks: '没有完成',
  theme: '主题',
  timeout: '限时',
  title: '标题',
  total: '数量',
  totalLines: '共几行',
  totalRows: '行数',
  truncated: '没有列全',
  url: '地址',
  waitMs: '等待毫秒数',
  warnings: '警告',
  width: '宽度',
}

/** Returns the fields of a call or result with Chinese labels. Uninformative fields are left out. */
export function detailsOf(values: Record<string, unknown>): { name: string; label: string; text: string }[] {
  return Object.entries(values).flatMap(([name, value]) => {
    // `success` and names with a leading underscore are hidden whatever their value is.
    const text = name === 'success' || name.startsWith('_') ? '' : textOf(value)
    // The name is returned too, because the label alone doesn't identify a field.
    return text ? [{ name, label: labels[name] ?? name, text }] : []
  })
}

function textOf(value: unknown): string {
  // False is treated like a missing value, but 0 isn't: it reaches the last line and is shown as
  // "0".
  if (value === null || value === undefined || value === false) return ''
  if (value === true) return '是'
  if (typeof value === 'string') return value
  // An empty array also passes this test and becomes an empty text, so its field is left out.
  if (Array.isArray(value) && value.every((each) => typeof each === 'string')) return value.join('\n')
  const members = isRecord(value) ? Object.entries(value) : []
  // `{ errors: 1, warnings: 0 }` becomes "错误 1，警告 0". The length check is needed because `every`
  // is true for no members; an empty object is thus shown as `{}` instead of vanishing.
  if (members.length > 0 && members.every(([, count]) => typeof count === 'number'))
    return members.map(([name, count]) => `${labels[name] ?? name} ${String(count)}`).join('，')
  return JSON.stringify(value, null, 2)
}
