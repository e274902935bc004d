/*
 * Renames a symbol through the language server in two steps that Monaco calls in order. The first
 * finds the range and the current name for the input box, or refuses with a reason. The second
 * requests the edits for the new name and applies them to the files.
 */
import type { Range, WorkspaceEdit } from 'vscode-languageserver-protocol'
import { messageOf } from '../../../../../shared/result'
import type { monaco } from '../../../CodeEditor/monaco'
import { showToast } from '../../../controls/overlays/Toast'
import { applyWorkspaceEdit, currentVersions } from '../applyWorkspaceEdit'
import { requestForModel, servedFile } from '../../../LanguageClient/documents'
import { toEditorRange, toLspPosition } from '../../../LanguageClient/positions'
import { collectTyping } from './collectTyping'
import { onlyAddsAlias, renameImported } from './renameImported'

type Prepared = Range | { range: Range } | { defaultBehavior: boolean } | null

export const rename: monaco.languages.RenameProvider = {
  async resolveRenameLocation(model, position, token) {
    const { lineNumber, column } = position
    // If the cursor is not on a word, both columns fall back to the cursor's, which gives an empty
    // range.
    const { startColumn = column, endColumn = column } = model.getWordAtPosition(position) ?? {}
    const word = { startLineNumber: lineNumber, endLineNumber: lineNumber, startColumn, endColumn }
    // Collecting starts before the first await, so it covers the wait for the server. Refusal and
    // cancellation end it, while a successful result leaves it on.
    const stopCollecting = collectTyping()
    token.onCancellationRequested(stopCollecting)
    const refuse = (rejectReason: string) => {
      stopCollecting()
      return { range: word, text: '', rejectReason }
    }
    if (!(await servedFile(model))) return refuse('当前文件没有可用的语言服务')
    try {
      const params = { position: toLspPosition(position) }
      const prepared = await requestForModel<Prepared>(model, 'prepareRename', { params, token })
      if (!prepared) return refuse('这里没有可以重命名的名称')
      // A reply is an object with a range, a bare range (known by its `start`), or
      // `defaultBehavior`, for which the word at the cursor is used.
      const found = 'range' in prepared ? prepared.range : 'start' in prepared ? prepared : undefined
      const range = found ? toEditorRange(found) : word
      return { range, text: model.getValueInRange(range) }
    } catch (error) {
      return refuse(`无法重命名：${messageOf(error)}`)
    }
  },

  /** Applies the edits itself and returns none, because Monaco could only change open files. */
  async provideRenameEdits(model, position, newName) {
    // Must be read before the request, because the edits refer to the texts as they are now.
    const versions = currentVersions()
    const params = { position: toLspPosition(position), newName }
    try {
      const edit = await requestForModel<WorkspaceEdit | null>(model, 'rename', { params })
      // The second request is made only if the first edit adds an alias. If it gives nothing, the
      // alias edit is applied.
      const everywhere =
        edit && onlyAddsAlias(edit, newName) && (await renameImported(model, position, newName))
      if (edit) await applyWorkspaceEdit(everywhere || edit, versions)
      else showToast('⚠️ 语言服务未返回重命名结果')
    } catch (error) {
      showToast(`❌ 重命名失败：${messageOf(error)}`)
    }
    return { edits: [] }
  },
}
