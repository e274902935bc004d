import * as monaco from 'monaco-editor/editor/editor.api'

// Monaco only knows the texts of open models. These services
// let it show references and definitions in other files.

interface ShownText {
  model: monaco.editor.ITextModel
  /** The number of editors that show the text. */
  uses: number
}

/** Temporary models for files that no tab has open. */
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

/** Returns the file name; the URI of an open text has its tab's id instead of a folder. */
const nameOf = ({ path }: monaco.Uri) => path.slice(path.lastIndexOf('/') + 1)

const labelService = {
  getUriBasenameLabel: nameOf,
  getUriLabel: (uri: monaco.Uri) => (uri.scheme === 'file' ? uri.fsPath : ''),
}

/** Registers the services. Monaco only accepts them for the first editor, so this creates one. */
export function showOtherFiles(): void {
  const services = { textModelService, labelService }
  monaco.editor.create(document.createElement('div'), { model: null }, services).dispose()
}
