import type { AgentStep } from '../../../../shared/agent/events'
import type { IconName } from '../../../theme/icons'

interface ToolText {
  icon: IconName
  verb: string
}

const read: ToolText = { icon: 'FileText', verb: '读取' }
const write: ToolText = { icon: 'SquarePen', verb: '写入' }
const edit: ToolText = { icon: 'SquarePen', verb: '修改' }

const texts: Record<string, ToolText> = {
  'file-read': read,
  read_media_file: { icon: 'Image', verb: '查看' },
  'file-list': { icon: 'Folder', verb: '查看文件夹' },
  'file-search': { icon: 'Search', verb: '查找文件' },
  'content-search': { icon: 'Search', verb: '搜索' },
  'file-write': write,
  'write-to-file': write,
  'file-append': { icon: 'SquarePen', verb: '追加' },
  'file-delete': { icon: 'Trash2', verb: '删除' },
  'code-edit': edit,
  'code-insert': edit,
  'replace-in-file': edit,
  'apply-patch': edit,
  'shell-exec': { icon: 'Terminal', verb: '运行' },
  'code-exec': { icon: 'Terminal', verb: '执行代码' },
  deploy: { icon: 'Globe', verb: '部署' },
  'http-client': { icon: 'Globe', verb: '请求' },
  'web-browse': { icon: 'Globe', verb: '浏览' },
  'docx-generate': { icon: 'FileText', verb: '生成 Word 文档' },
  'xlsx-generate': { icon: 'FileSpreadsheet', verb: '生成表格' },
  'pptx-generate': { icon: 'Presentation', verb: '生成演示文稿' },
  'image-gen': { icon: 'Image', verb: '生成图片' },
  'skill-read': { icon: 'BookOpen', verb: '查阅技能' },
}

/** What names the object of a call, the most telling first. */
const objects = ['command', 'pattern', 'query', 'url', 'path', 'filePath', 'filename', 'title', 'name']

/** A call in the words of the user. */
export function describeCall({ metadata }: AgentStep): ToolText & { object: string } {
  const { toolName = '', args = {}, cwd = '', toolPurpose } = metadata
  const text = texts[toolName] ?? { icon: 'Settings2', verb: toolName }
  const object = objects.map((name) => args[name]).find((value) => typeof value === 'string' && value)
  return { ...text, object: toolPurpose ?? inside(cwd, String(object ?? '')) }
}

/** Places in the task's folder are named from there. */
function inside(folder: string, text: string): string {
  if (!folder || !text.startsWith(folder)) return text
  return text.slice(folder.length).replace(/^[\\/]/, '') || (folder.split(/[\\/]/).at(-1) ?? '')
}

const outcomes: Record<string, string> = {
  error: '失败',
  rejected: '未允许',
  skipped_by_user: '已跳过',
  'skipped-by-user': '已跳过',
  user_modified: '按你的意见调整',
}

/** Nothing for what went well. */
export const outcomeText = (result: AgentStep): string | undefined => outcomes[result.metadata.status ?? '']
