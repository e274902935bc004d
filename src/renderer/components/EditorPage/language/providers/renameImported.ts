import type { LocationLink, WorkspaceEdit } from 'vscode-languageserver-protocol'
import { isInFolder } from '../../../../../shared/isInFolder'
import { pathFromFileUri } from '../../../../../shared/language/fileUri'
import { fileNameOf, languageForFileName } from '../../../../fileTypes/fileTypes'
import type { monaco } from '../../../CodeEditor/monaco'
import { folderPath } from '../../folder/useFolder'
import { modelForPath, pathOfModel } from '../../tabs/models'
import { requestForModel, servedFile } from '../../../LanguageClient/documents'
import { toLspPosition } from '../../../LanguageClient/positions'
import { sendLspRequest } from '../../../LanguageClient/requests'
import { groupWorkspaceEdits } from '../workspaceEdits'

/** Returns whether the edit only adds an alias in this file: `import { old as new }`. */
export const onlyAddsAlias = (edit: WorkspaceEdit, newName: string): boolean =>
  [...groupWorkspaceEdits(edit).values()].flat().some(({ newText }) => newText.endsWith(` as ${newName}`))

/**
 * Renames an imported name at its definition, and so in all
 * files. Returns undefined if it isn't defined in the project.
 */
export async function renameImported(
  model: monaco.editor.ITextModel,
  position: monaco.Position,
  newName: string,
): Promise<WorkspaceEdit | undefined> {
  const file = await servedFile(model)
  const params = { position: toLspPosition(position) }
  const [target] = (await requestForModel<LocationLink[] | null>(model, 'definition', { params })) ?? []
  const path = target?.targetUri && pathFromFileUri(target.targetUri)
  if (!file || !path || !isInFolder(path, folderPath()) || /[\\/]node_modules[\\/]/.test(path))
    return undefined
  const edit = await whileOpen(file.sessionId, path, () =>
    sendLspRequest<WorkspaceEdit | null>(file.sessionId, {
      method: 'textDocument/rename',
      params: {
        textDocument: { uri: target.targetUri },
        position: target.targetSelectionRange.start,
        newName,
      },
    }),
  )
  return edit && groupWorkspaceEdits(edit).has(pathOfModel(model) ?? '') ? edit : undefined
}

/** Opens a file on the server for the duration of a request, because servers only know open files. */
async function whileOpen<Answer>(
  sessionId: string,
  path: string,
  ask: () => Promise<Answer>,
): Promise<Answer | undefined> {
  if (modelForPath(path)) return ask()
  const file = await hostApi.workspace.readFile(path)
  if ('error' in file) return undefined
  void hostApi.lsp.didOpen(sessionId, path, languageForFileName(fileNameOf(path)), file.content)
  try {
    return await ask()
  } finally {
    void hostApi.lsp.didClose(sessionId, path)
  }
}
