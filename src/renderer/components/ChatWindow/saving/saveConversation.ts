/*
 * Saves a conversation as a Markdown and a JSON file in a folder, and gathers files it has created
 * elsewhere. Reading the conversation, finding the folder and asking about outside files all come
 * before the first write, so giving up at one of these steps leaves the folder as it was. Each
 * later failure is thrown and ends as one toast.
 */
import { isInFolder } from '../../../../shared/isInFolder'
import { messageOf } from '../../../../shared/result'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { pathIn } from '../../../fileTypes/paths'
import { changeConversation, conversationById } from '../../../stores/conversations/conversationStore'
import { pathExists } from '../../controls/files/pathExists'
import { showToast } from '../../controls/overlays/Toast'
import { notifyFilesChanged } from '../sidePanel/onFilesChanged'
import { workspaceFields } from '../state/chatStore'
import { runIn } from '../sending/useRun'
import type { CreatedFile } from '../sidePanel/artifacts/createdFiles'
import { askTransferMode } from './askTransferMode'
import { findFolder } from './findFolder'
import { collectFiles } from './collectFiles'
import { readForExport } from './readForExport'
import { existingFiles } from '../sidePanel/artifacts/existingFiles'

/**
 * Ids of the conversations being saved. A second request for the same one returns at once, while
 * different conversations can be saved side by side.
 */
const saving = new Set<string>()

/** Exports a conversation to a folder, with the files that it has created. */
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
  const { name, markdown, json, files } = await withProgressToast(readForExport(conversation))
  const there = await existingFiles(files)
  const folder = await findFolder(conversation, there)
  if (!folder) return
  const outside = there
    .filter(({ path }) => !isInFolder(path, folder.path))
    // A running task may still need these files, so don't move them.
    .map((file): CreatedFile => (runIn(id) ? { ...file, isWork: true } : file))
  // Nobody is asked when no file lies outside the folder. An empty answer ends the save before
  // anything is written.
  const way = outside.length > 0 ? await askTransferMode(outside, folder) : 'leave'
  if (!way) return

  // Writing would create the folder again.
  if ((await pathExists(folder.path)) === false) throw new Error(`文件夹已不存在：${folder.path}`)
  // Both texts are written before files are gathered, so a failed write throws while the created
  // files are still in their old places.
  await write(pathIn(folder.path, `${name}.md`), markdown, 'Markdown 写入失败')
  await write(pathIn(folder.path, `${name}.json`), json, 'JSON 写入失败')
  const gathered = way === 'leave' ? '' : await withProgressToast(collectFiles(outside, folder, way))
  // The conversation gets its new folder only after the steps above have gone through; an error in
  // them leaves its old folder in place.
  if (folder.path !== conversation.workspacePath) setConversationFolder(id, folder)
  notifyFilesChanged()
  const guessed = folder.isGuessed ? `已自动识别产物文件夹：${folder.name}\n` : ''
  showToast(`${guessed}已保存到工作空间：${name}.md${gathered}`)
}

/** Shows a progress message while the work takes long. */
async function withProgressToast<Answer>(work: Promise<Answer>): Promise<Answer> {
  // The first toast comes after one second, so quick work shows none. Clearing the timer in the
  // finally block also stops the toasts when the work fails.
  const timer = setInterval(() => showToast('正在保存…'), 1000)
  try {
    return await work
  } finally {
    clearInterval(timer)
  }
}

async function write(path: string, text: string, problem: string): Promise<void> {
  const written = await hostApi.workspace.writeFile(path, text)
  // The host reports a failed write in its result, and throwing it here skips the remaining steps.
  if (!written.success) throw new Error(written.error || problem)
}

/** Makes the folder the conversation's folder. */
function setConversationFolder(id: string, { path, name }: Workspace): void {
  changeConversation(id, (conversation) => ({ ...conversation, ...workspaceFields({ path, name }) }))
  void hostApi.workspace.addRecent(path, name)
}
