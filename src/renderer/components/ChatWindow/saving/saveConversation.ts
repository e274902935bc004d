import { isInFolder } from '../../../../shared/isInFolder'
import { messageOf } from '../../../../shared/result'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { pathIn } from '../../../fileTypes/paths'
import { changeConversation, conversationById } from '../../../stores/conversations/conversationStore'
import { pathExists } from '../../controls/files/pathExists'
import { showToast } from '../../controls/overlays/Toast'
import { lookAgain } from '../sidePanel/onFilesChanged'
import { placeOf } from '../state/chatStore'
import { runIn } from '../sending/useRun'
import type { MadeFile } from '../sidePanel/artifacts/madeFiles'
import { askHow } from './askHow'
import { findFolder } from './findFolder'
import { gatherFiles } from './gatherFiles'
import { readSaved } from './readSaved'
import { whichAreThere } from '../sidePanel/artifacts/whichAreThere'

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
  const outside = there
    .filter(({ path }) => !isInFolder(path, folder.path))
    .map((file): MadeFile => (runIn(id) ? { ...file, isWork: true } : file)) // the task may go on with it
  const way = outside.length > 0 ? await askHow(outside, folder) : 'leave'
  if (!way) return

  if ((await pathExists(folder.path)) === false) throw new Error(`文件夹已不存在：${folder.path}`) // writing would bring it back
  await write(pathIn(folder.path, `${name}.md`), markdown, 'Markdown 写入失败')
  await write(pathIn(folder.path, `${name}.json`), json, 'JSON 写入失败')
  const gathered = way === 'leave' ? '' : await told(gatherFiles(outside, folder, way))
  if (folder.path !== conversation.workspacePath) keepFolder(id, folder)
  lookAgain()
  const guessed = folder.isGuessed ? `已自动识别产物文件夹：${folder.name}\n` : ''
  showToast(`${guessed}已保存到工作空间：${name}.md${gathered}`)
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

/** The conversation goes on there. */
function keepFolder(id: string, { path, name }: Workspace): void {
  changeConversation(id, (conversation) => ({ ...conversation, ...placeOf({ path, name }) }))
  void hostApi.workspace.addRecent(path, name)
}
