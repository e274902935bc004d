import { isInFolder } from '../../../../shared/isInFolder'
import { messageOf } from '../../../../shared/result'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { pathIn } from '../../../fileTypes/paths'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { showToast } from '../../controls/overlays/Toast'
import { bringToFolder } from '../../Documents/bringToFolder'
import type { MadeFile } from '../sidePanel/madeFiles'
import { lookAgain } from '../sidePanel/onFilesChanged'
import { chooseFolder } from '../state/chatStore'
import { askHow, mayBeMoved } from './askHow'
import { findFolder } from './findFolder'
import { readSaved } from './readSaved'
import { whichAreThere } from './whichAreThere'

const saving = new Set<string>()

/** Writes a conversation into a folder, as it stands now, and gathers there what it has made. */
export async function saveConversation(id: string): Promise<void> {
  if (saving.has(id)) return
  saving.add(id)
  try {
    await save(id)
  } catch (error) {
    showToast(`保存失败：${messageOf(error) || '未知错误'}`)
  } finally {
    saving.delete(id)
  }
}

async function save(id: string): Promise<void> {
  const conversation = conversationById(id)
  if (!conversation) return
  const { name, markdown, json, files } = await told(readSaved(conversation))
  const there = await whichAreThere(files)
  const folder = await findFolder(conversation, there)
  if (!folder) return
  const outside = there.filter(({ path }) => !isInFolder(path, folder.path))
  const way = outside.length > 0 ? await askHow(outside, folder) : 'leave'
  if (!way) return

  await write(pathIn(folder.path, `${name}.md`), markdown, 'Markdown 写入失败')
  await write(pathIn(folder.path, `${name}.json`), json, 'JSON 写入失败')
  const brought = way === 'leave' ? undefined : await told(gather(outside, folder, way))
  if (folder.path !== conversation.workspacePath) keepFolder(id, folder)
  lookAgain()
  showToast(
    [
      folder.isGuessed && `已自动识别产物文件夹：${folder.name}`,
      `已保存到工作空间：${name}.md${brought?.told ?? ''}`,
      brought?.problem,
    ]
      .filter(Boolean)
      .join('\n'),
  )
}

/** Says what is going on where it takes long. */
async function told<Answer>(work: Promise<Answer>): Promise<Answer> {
  const timer = setInterval(() => showToast('正在保存…'), 1000)
  try {
    return await work
  } finally {
    clearInterval(timer)
  }
}

async function write(path: string, text: string, problem: string): Promise<void> {
  const written = await hostApi.workspace.writeFile(path, text)
  if (!written.success) throw new Error(written.error || problem)
}

async function gather(files: MadeFile[], { path: folder, name }: Workspace, way: 'copyFile' | 'moveFile') {
  let count = 0
  let moved = 0
  let problem = ''
  for (const file of files) {
    const brought = await bringToFolder(file.path, folder, mayBeMoved(file) ? way : 'copyFile')
    if (brought.success) {
      count++
      if (brought.moved) moved++
    } else problem ||= `${file.name} 没有复制成功：${brought.error}`
  }
  const cleaned = moved > 0 ? `，并清理${moved < count ? ` ${moved} 个` : ''}原文件` : ''
  return { told: count > 0 ? `（已合并 ${count} 个产物文件到 ${name}${cleaned}）` : '', problem }
}

/** The conversation goes on there. */
function keepFolder(id: string, { path, name }: Workspace): void {
  chooseFolder(id, { path, name })
  void hostApi.workspace.addRecent(path, name)
}
