/*
 * Formats a whole document or a selected range by asking the file's language server. Both
 * providers pass their arguments to `format`, which sends the request and returns either editor
 * edits or an empty list. Failures end in a toast instead of an exception, so the editor sees them
 * as nothing to change.
 */
import type { TextEdit } from 'vscode-languageserver-protocol'
import type { monaco } from '../../../CodeEditor/monaco'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { messageOf } from '../../../../../shared/result'
import { showToast } from '../../../controls/overlays/Toast'
import { serverFor } from '../../../LanguageClient/servers'
import { requestForModel } from '../../../LanguageClient/documents'
import { toLspRange } from '../../../LanguageClient/positions'
import { toEditorEdits } from '../workspaceEdits'

const displayName = 'Language Server'

export const formatting: monaco.languages.DocumentFormattingEditProvider = {
  displayName,
  provideDocumentFormattingEdits: (model, options, token) => format(model, 'formatting', { options }, token),
}

export const rangeFormatting: monaco.languages.DocumentRangeFormattingEditProvider = {
  displayName,
  provideDocumentRangeFormattingEdits: (model, range, options, token) =>
    format(model, 'rangeFormatting', { range: toLspRange(range), options }, token),
}

/**
 * Requests formatting edits. They are dropped if the text has
 * changed meanwhile, because their positions are no longer right.
 */
async function format(
  model: monaco.editor.ITextModel,
  method: string,
  params: object,
  token: monaco.CancellationToken,
): Promise<monaco.languages.TextEdit[]> {
  // Taken before the request, so that typing during any of the awaits below makes the final
  // comparison fail.
  const version = model.getVersionId()
  const edits = await requestForModel<TextEdit[] | null>(model, method, { params, token }).catch(
    (error: unknown) => {
      if (!token.isCancellationRequested) showToast(`⚠️ 没有格式化：${messageOf(error)}`)
      return null
    },
  )
  // A failed request gives null and has had its toast, so only undefined leads to the message
  // about the server.
  if (edits === undefined) await tellMissingServer(model)
  return model.getVersionId() === version ? toEditorEdits(edits) : []
}

/**
 * Stays silent if no server is found for this language and file name.
 */
async function tellMissingServer(model: monaco.editor.ITextModel): Promise<void> {
  const server = await serverFor(model.getLanguageId(), fileNameOf(model.uri.path))
  if (server) showToast(`⚠️ 没有格式化：语言服务器 ${server.command} 没有运行，「问题」面板里有原因`)
}
