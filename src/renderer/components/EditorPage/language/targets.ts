import { monaco } from '../../CodeEditor/monaco'
import { modelForPath, pathOfModel } from '../tabs/models'
import { openPathInTab } from '../tabs/openFile'

/** Returns the URI of the file's open model, or else a file URI. */
export const uriOfPath = (path: string): monaco.Uri => modelForPath(path)?.uri ?? monaco.Uri.file(path)

function pathOfUri(uri: monaco.Uri): string | undefined {
  const model = monaco.editor.getModel(uri)
  return (model && pathOfModel(model)) ?? (uri.scheme === 'file' ? uri.fsPath : undefined)
}

/** Opens definitions in other files in a tab. Monaco itself can only show places in its current text. */
export function openTargetsInTabs(): void {
  monaco.editor.registerEditorOpener({
    openCodeEditor(source, uri, at) {
      const path = pathOfUri(uri)
      if (!path || source.getModel()?.uri.toString() === uri.toString()) return false
      const start = at && monaco.Range.lift('lineNumber' in at ? monaco.Range.fromPositions(at) : at)
      const place = start && { line: start.startLineNumber, column: start.startColumn }
      return openPathInTab(path, undefined, place).then(() => true)
    },
  })
}
