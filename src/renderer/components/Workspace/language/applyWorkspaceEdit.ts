import type { TextEdit, WorkspaceEdit } from 'vscode-languageserver-protocol'
import { isInFolder } from '../../../../shared/isInFolder'
import { messageOf } from '../../../../shared/result'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { showToast } from '../../controls/overlays/Toast'
import { folderPath } from '../folder/useFolder'
import { modelForPath } from '../tabs/models'
import { tabById } from '../tabs/useTabs'
import { documents, type Document } from '../../LanguageClient/documents'
import { applyTextEdits, groupWorkspaceEdits, toEditorEdits } from './workspaceEdits'

/**
 * The open documents with their versions at the time of a request. Positions in the result are wrong if a
 * text has changed since.
 */
export type Versions = Map<Document, number>

export const currentVersions = (): Versions =>
  new Map(Array.from(documents.values(), (document) => [document, document.model.getVersionId()]))

/**
 * Applies a language server's changes to open and closed
 * files, and tells the user which files could not be changed.
 */
export async function applyWorkspaceEdit(edit: WorkspaceEdit, versions: Versions): Promise<void> {
  const changes = [...groupWorkspaceEdits(edit)].filter(([, edits]) => edits.length > 0)
  const open = new Map(Array.from(versions.keys(), (document) => [document.path, document]))
  if (changes.some(([path]) => hasChanged(open.get(path), versions)))
    return showToast('⚠️ 文件刚刚又有改动，没有更改任何内容，请再试一次')

  const problems: string[] = []
  const note = (path: string, problem: string | undefined) =>
    problem && problems.push(`${fileNameOf(path)}（${problem}）`)
  // Change the open files first and synchronously, before the user can type again.
  for (const [path, edits] of changes) if (open.has(path)) note(path, changeOpen(open.get(path)!, edits))
  const closed = changes.filter(([path]) => !open.has(path))
  for (const [path, edits] of closed) note(path, await changeClosed(path, edits))
  if (problems.length > 0) showToast(`⚠️ 有文件未能更改: ${problems.join('、')}`)
  else if (closed.length > 0) showToast(`✅ 另有 ${closed.length} 个未打开的文件已更改并保存`)
}

const hasChanged = (document: Document | undefined, versions: Versions) =>
  document && (document.model.isDisposed() || document.model.getVersionId() !== versions.get(document))

function changeOpen({ id, model }: Document, edits: TextEdit[]): string | undefined {
  const { readOnly } = tabById(id) ?? {}
  if (readOnly) return readOnly
  model.pushStackElement() // makes all edits one undo step
  model.pushEditOperations(null, toEditorEdits(edits), () => null)
  model.pushStackElement()
  return undefined
}

/** Changes a file on disk. Returns an error message if that fails. */
async function changeClosed(path: string, edits: TextEdit[]): Promise<string | undefined> {
  if (!isInFolder(path, folderPath()) || /[\\/]\.\.([\\/]|$)/.test(path)) return '不在打开的文件夹内'
  if (modelForPath(path)) return '文件过长'
  try {
    const file = await hostApi.workspace.readFile(path)
    if ('error' in file) return file.error
    if (file.undecodable) return '不是文本文件'
    const written = await hostApi.workspace.writeFile(path, applyTextEdits(file.content, edits), file.version)
    return written.success ? undefined : written.error
  } catch (error) {
    return messageOf(error)
  }
}
