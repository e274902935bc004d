/*
 * Finds the folder for saving a conversation, and asks the user only if neither the conversation
 * nor its files settle it. A null result means that the user chose none.
 */
import type { ConversationPart } from '../../../../shared/conversation'
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { pathExists } from '../../controls/files/pathExists'
import { askToChoose } from '../../controls/overlays/ask'
import { showToast } from '../../controls/overlays/Toast'
import type { CreatedFile } from '../sidePanel/artifacts/createdFiles'
import { commonFolder, foldersOfFiles } from './foldersOfFiles'

const MAX_OFFERED = 12

/**
 * Marks a folder that was derived from the files, as opposed to the conversation's own or one that
 * the user picked.
 */
type Found = Workspace & { isGuessed?: true }

/**
 * Returns where to save a conversation: in its folder, else the folder of its files, else one that the user chooses.
 */
export async function findFolder(
  { workspacePath, workspaceName }: ConversationPart,
  files: readonly CreatedFile[],
): Promise<Found | null> {
  // Only a definite false counts as missing; any other answer keeps the conversation's folder.
  if (workspacePath && (await pathExists(workspacePath)) !== false)
    return { path: workspacePath, name: workspaceName || fileNameOf(workspacePath) }
  if (workspacePath) showToast(`文件夹已不存在：${workspacePath}`)
  const folders = foldersOfFiles(files.map(({ path }) => path))
  // A single folder serves even if commonFolder finds none.
  const common = commonFolder(folders) ?? (folders.length === 1 ? folders[0] : undefined)
  if (common) return { path: common, name: fileNameOf(common), isGuessed: true }
  return folders.length > 0 ? askWhich(folders) : hostApi.workspace.chooseFolder()
}

async function askWhich(folders: string[]): Promise<Workspace | null> {
  const answer = await askToChoose<string | 'another'>({
    title: '选择保存文件夹',
    message: '任务产物分散在多个文件夹，请选择保存到哪个文件夹：',
    explainedChoices: [
      ...folders.slice(0, MAX_OFFERED).map((path) => ({
        icon: 'Folder' as const,
        label: fileNameOf(path),
        detail: path,
        answer: path,
      })),
      { icon: 'FolderOpen', label: '选择其他文件夹…', answer: 'another' },
    ],
  })
  if (answer !== 'another') return answer === null ? null : { path: answer, name: fileNameOf(answer) }
  // Closing the folder chooser leads back to the question; dismissing the question itself ends the
  // search.
  return (await hostApi.workspace.chooseFolder()) ?? askWhich(folders)
}
