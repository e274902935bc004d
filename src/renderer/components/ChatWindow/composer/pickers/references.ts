/*
 * Defines what the "@" menu offers and how each entry gets its content. The picker checks whether
 * an entry is available and then calls its attach function with the conversation's id and folder.
 * From there the content comes from a file chooser, the editor, the file system or Git, and goes
 * to the attachments of that conversation. Where an entry finds nothing to attach, a toast often
 * tells the user why.
 */
import { FileTypeCode } from '../../../../../shared/hostApi/fsBridge'
import type { ConversationSettings } from '../../../../../shared/conversation'
import { pathIn } from '../../../../fileTypes/paths'
import { sendPageEvent, type EditorPart, type EditorRequest } from '../../../../pageEvents'
import { pathExists } from '../../../controls/files/pathExists'
import { showToast } from '../../../controls/overlays/Toast'
import { attachFromEditor, readAttachments } from '../attachments/readAttachments'

interface Reference {
  label: string
  icon: string
  description: string
  /** The reference is only available when the conversation has a folder. */
  needsFolder?: boolean
  /** Attaches the content to the next message, or explains to the user how to get it. */
  attach(conversationId: string, folder: string): Promise<void> | void
}

/** The entries of the "@" menu, in order. */
export const REFERENCES: Reference[] = [
  { label: '文件', icon: 'FileText', description: '选一个或几个文件，内容随消息发送', attach: chooseFiles },
  {
    label: '文件夹',
    icon: 'Folder',
    description: '这个对话的文件夹里有什么',
    needsFolder: true,
    // The first line is the folder's own path, and the tree follows for three levels.
    attach: async (id, folder) =>
      attachText(id, '文件夹结构.txt', [folder, ...(await treeOf(folder, 3))].join('\n')),
  },
  {
    label: '代码片段',
    icon: 'FileEdit',
    description: '编辑器里选中的代码',
    attach: (id) => attachPart(id, 'code', '先在编辑器里选中代码'),
  },
  {
    label: 'Git 变更',
    icon: 'GitBranch',
    description: '还没有提交的改动',
    needsFolder: true,
    attach: attachChanges,
  },
  {
    label: '终端输出',
    icon: 'Monitor',
    description: '编辑器的终端里选中的文字，没有选中就是最近的输出',
    attach: (id) => attachPart(id, 'terminal', '编辑器的终端里还没有输出'),
  },
  {
    label: '编码规范',
    icon: 'Ruler',
    description: `项目的 AGENTS.md 或 CONTRIBUTING.md`,
    needsFolder: true,
    attach: attachRules,
  },
]

/**
 * An entry that needs no folder is available in any conversation.
 */
export const isAvailable = ({ needsFolder }: Reference, { workspacePath }: ConversationSettings): boolean =>
  !needsFolder || workspacePath !== undefined

/** Attaches a text in place of an earlier one with the same name. */
const attachText = (id: string, name: string, content: string) =>
  attachFromEditor(id, { path: name, name, content })

async function attachPart(id: string, part: EditorRequest['part'], otherwise: string): Promise<void> {
  const given: EditorPart[] = []
  // The editor has to call give while the event is being sent, because the result is read on the
  // next line. A part given later is ignored.
  sendPageEvent('ai-chat:ask-editor', { part, give: (part) => given.push(part) })
  if (!given[0]) return showToast(otherwise)
  await attachFromEditor(id, given[0])
}

function chooseFiles(id: string): void {
  const chooser = Object.assign(document.createElement('input'), { type: 'file', multiple: true })
  // If the user cancels the chooser, no change event comes and nothing is attached.
  chooser.addEventListener('change', () => void readAttachments(id, [...(chooser.files ?? [])]))
  chooser.click()
}

async function treeOf(folder: string, depth: number, indent = '  '): Promise<string[]> {
  const answer = await hostApi.fsBridge.readDir(folder)
  // A folder that can't be read adds no lines. Below the top level its name still appears, as the
  // caller writes it.
  if ('error' in answer) return []
  const shown = answer.entries.filter(([name]) => !name.startsWith('.') && name !== 'node_modules')
  const lines = shown.map(async ([name, type]) => {
    if (type !== FileTypeCode.directory) return [indent + name]
    // Starting at depth 3, subfolders are read at 2 and 1. A folder found at depth 1 is listed by
    // name without its contents, which also ends the recursion.
    const within = depth > 1 ? await treeOf(pathIn(folder, name), depth - 1, `${indent}  `) : []
    return [`${indent}${name}/`, ...within]
  })
  // The folders are read at the same time, but Promise.all keeps the order of the entries, so each
  // folder's contents stay right below its name.
  return (await Promise.all(lines)).flat()
}

async function attachChanges(id: string, folder: string): Promise<void> {
  const answer = await hostApi.git.status(folder)
  if ('error' in answer) return showToast(`没有引用：${answer.error}`)
  const { files } = answer.status
  if (files.length === 0) return showToast('没有未提交的改动')
  const patches = files.map(async ({ path, from, index }) => {
    // Git's diffs leave out untracked files, so a line with the path stands in for the content.
    if (index === '?') return `新文件：${path}`
    // A file can have staged and unstaged changes at once, so both diffs are fetched and joined,
    // staged first. One that fails is left out.
    const both = await Promise.all([
      hostApi.git.diffStaged(folder, path, from),
      hostApi.git.diff(folder, path),
    ])
    return both.flatMap((each) => ('diff' in each ? each.diff : [])).join('\n')
  })
  await attachText(id, 'Git 变更.diff', (await Promise.all(patches)).join('\n'))
}

async function attachRules(id: string, folder: string): Promise<void> {
  // The order is the precedence: the first file that exists is attached and the others are
  // ignored.
  for (const name of ['AGENTS.md', 'CONTRIBUTING.md', '.editorconfig']) {
    const path = pathIn(folder, name)
    if (await pathExists(path)) return attachFromEditor(id, { path, name })
  }
  showToast('这个文件夹里没有 AGENTS.md 或 CONTRIBUTING.md')
}
