import type { TextEdit, WorkspaceEdit } from 'vscode-languageserver-protocol'
import { isInFolder } from '../../../../shared/isInFolder'
import { inParallel } from '../../../../shared/inParallel'
import { messageOf } from '../../../../shared/result'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { showToast } from '../../controls/overlays/Toast'
import { folderPath } from '../folder/useFolder'
import { readInEncoding, writeInEncoding } from '../tabs/encodings'
import { modelForPath } from '../tabs/models'
import { tabById } from '../tabs/useTabs'
import { documents, type Document } from '../../LanguageClient/documents'
import { type ChangedFile, filesAtOnce, undoInAllFiles } from './undoInAllFiles'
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
  const note = (changed: ChangedFile[], path: string, result: ChangedFile | string) =>
    typeof result === 'string' ? problems.push(`${fileNameOf(path)}（${result}）`) : changed.push(result)
  // Change the open files first and synchronously, before the user can type again.
  const changedOpen: ChangedFile[] = []
  for (const [path, edits] of changes)
    if (open.has(path)) note(changedOpen, path, changeOpen(open.get(path)!, edits))
  const closed = changes.filter(([path]) => !open.has(path))
  const changedClosed: ChangedFile[] = []
  const changing = inParallel(closed, filesAtOnce, async ([path, edits]) => {
    note(changedClosed, path, await changeClosed(path, edits))
  })
  undoInAllFiles(changedOpen, changedClosed, changing) // the user may undo before all files have been changed
  await changing
  if (problems.length > 0) showToast(`⚠️ 有文件未能更改: ${problems.join('、')}`)
  else if (closed.length > 0) showToast(`✅ 另有 ${closed.length} 个未打开的文件已更改并保存`)
}

const hasChanged = (document: Document | undefined, versions: Versions) =>
  document && (document.model.isDisposed() || document.model.getVersionId() !== versions.get(document))

/** Changes an open file. Returns the reason if that is impossible. */
function changeOpen({ id, path, model }: Document, edits: TextEdit[]): ChangedFile | string {
  const { readOnly } = tabById(id) ?? {}
  if (readOnly) return readOnly
  const before = { text: model.getValue(), version: model.getAlternativeVersionId() }
  model.pushStackElement() // makes all edits one undo step
  model.pushEditOperations(null, toEditorEdits(edits), () => null)
  model.pushStackElement()
  return {
    path,
    before: before.text,
    after: model.getValue(),
    open: { model, before: before.version, after: model.getAlternativeVersionId() },
  }
}

/** Changes a file on disk. Returns an error message if that fails. */
async function changeClosed(path: string, edits: TextEdit[]): Promise<ChangedFile | string> {
  if (!isInFolder(path, folderPath()) || /[\\/]\.\.([\\/]|$)/.test(path)) return '不在打开的文件夹内'
  if (modelForPath(path)) return '文件过长'
  try {
    const file = await readInEncoding(path)
    if ('error' in file) return file.error
    if (file.undecodable) return '不是文本文件'
    const after = applyTextEdits(file.content, edits)
    const written = await writeInEncoding(path, after, file.version)
    return written.success ? { path, before: file.content, after } : written.error
  } catch (error) {
    return messageOf(error)
  }
}
