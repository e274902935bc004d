/*
 * Brings a conversation's files into its folder and sums up the outcome in a message. Files that
 * can stand alone are transferred one by one, in the way the user chose. All others are copied in
 * groups and never moved. Failures don't stop the rest: they are gathered from all three transfers
 * and reported together.
 */
import type { Workspace } from '../../../../shared/hostApi/workspace'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { isInOutputFolder } from '../../../fileTypes/paths'
import { transferToFolder, type Way } from '../../Documents/transferToFolder'
import type { CreatedFile } from '../sidePanel/artifacts/createdFiles'
import { canBeMoved } from './askTransferMode'

interface Problem {
  path: string
  error: string
}

/**
 * Copies or moves the files that a conversation has created into its folder. Returns a message for the user about
 * problems.
 */
export async function collectFiles(
  files: readonly CreatedFile[],
  { path: folder, name }: Workspace,
  way: Way,
): Promise<string> {
  const documents = await transferDocuments(files.filter(isIndependent), folder, way)
  const parts = files.filter((file) => !isIndependent(file)).map(({ path }) => path)
  // Files from the output folder and those from elsewhere are copied as separate groups.
  const finished = await transferProjectFiles(parts.filter(isInOutputFolder), folder)
  const project = await transferProjectFiles(
    parts.filter((path) => !isInOutputFolder(path)),
    folder,
  )

  const failed = [documents, finished, project].flatMap(({ failed }) => failed)
  const count = files.length - failed.length
  const { moved, kept } = documents
  // The number is given only if some originals remain: with 5 files transferred and 3 moved it
  // says 3, with all 5 moved it gives none.
  const cleaned = moved > 0 ? `，并清理${moved < count ? ` ${moved} 个` : ''}原文件` : ''
  // Both groups may have ended up in the same folder, which is then named once.
  const ownFolders = new Set([finished, project].flatMap(({ ownFolder = [] }) => ownFolder))
  return [
    count > 0 ? `（已合并 ${count} 个产物文件到 ${name}${cleaned}）` : '',
    kept > 0 && `${kept} 个原文件没能删除，仍在原处`,
    ownFolders.size > 0 && `那里已有同名文件，网页和代码放在其中的「${[...ownFolders].join('」「')}」`,
    failed.length > 0 && problemText(failed),
  ]
    .filter((line) => line !== false)
    .join('\n')
}

/** Returns whether a file can be copied alone. Other files may depend on each other, as a web page on its images. */
const isIndependent = (file: CreatedFile): boolean => canBeMoved(file) || /\.docx$/i.test(file.name)

async function transferDocuments(files: CreatedFile[], folder: string, way: Way) {
  const failed: Problem[] = []
  let [moved, kept] = [0, 0]
  for (const file of files) {
    // A document outside the output folder is copied even if the user chose to move.
    const brought = await transferToFolder(file.path, folder, canBeMoved(file) ? way : 'copyFile')
    if (!brought.success) failed.push({ path: file.path, error: brought.error })
    else if (brought.moved) moved++
    else if (brought.moved === false) kept++
  }
  return { failed, moved, kept }
}

async function transferProjectFiles(
  paths: string[],
  folder: string,
): Promise<{ failed: Problem[]; ownFolder?: string }> {
  if (paths.length === 0) return { failed: [] }
  const copied = await hostApi.workspace.copyTogether(paths, folder)
  // A group fails as a whole, so each of its paths is reported with the same error.
  return copied.success ? copied : { failed: paths.map((path) => ({ path, error: copied.error })) }
}

const problemText = (failed: Problem[]): string => {
  // Needs at least one problem, which the caller checks. Of several, only the first is named with
  // its error, and the rest are covered by the total.
  const [{ path, error }] = failed as [Problem]
  const others = failed.length > 1 ? ` 等 ${failed.length} 个文件` : ''
  return `${fileNameOf(path)}${others} 没有复制成功：${error}`
}
