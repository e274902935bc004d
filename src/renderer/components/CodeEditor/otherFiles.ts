import * as monaco from 'monaco-editor/editor/editor.api'

// The widget knows only texts that are open. These two let it show places in other files: who refers to a function, or
// where that is defined.

interface ShownText {
  model: monaco.editor.ITextModel
  /** How many show it now. */
  uses: number
}

/** Texts of files that no tab has open, while they are shown. */
const shown = new Map<string, Promise<ShownText>>()

const textModelService = {
  async createModelReference(uri: monaco.Uri) {
    const open = monaco.editor.getModel(uri)
    if (open && !shown.has(uri.toString())) return { object: { textEditorModel: open }, dispose() {} }
    const text = await readShown(uri)
    text.uses++
    return { object: { textEditorModel: text.model }, dispose: () => release(uri, text) }
  },
}

function readShown(uri: monaco.Uri): Promise<ShownText> {
  const key = uri.toString()
  const text = shown.get(key) ?? readText(uri)
  shown.set(key, text)
  text.catch(() => shown.delete(key))
  return text
}

async function readText(uri: monaco.Uri): Promise<ShownText> {
  const file = await hostApi.workspace.readFile(uri.fsPath)
  if ('error' in file) throw new Error(file.error)
  return { model: monaco.editor.createModel(file.content, undefined, uri), uses: 0 }
}

function release(uri: monaco.Uri, text: ShownText): void {
  if (--text.uses > 0) return
  shown.delete(uri.toString())
  text.model.dispose()
}

/** An open text has its tab's name in place of a host. */
const nameOf = ({ path }: monaco.Uri) => path.slice(path.lastIndexOf('/') + 1)

const labelService = {
  getUriBasenameLabel: nameOf,
  getUriLabel: (uri: monaco.Uri) => (uri.scheme === 'file' ? uri.fsPath : ''),
}

/** Makes the first editor: the widget takes its services once. */
export function showOtherFiles(): void {
  const services = { textModelService, labelService }
  monaco.editor.create(document.createElement('div'), { model: null }, services).dispose()
}
