import 'monaco-editor/nls/lang/zh-cn' // before all else of it: texts are taken when its modules load
import * as monaco from 'monaco-editor'
import EditorWorker from 'monaco-editor/editor/editor.worker?worker'
import CssWorker from 'monaco-editor/languages/features/css/css.worker?worker'
import HtmlWorker from 'monaco-editor/languages/features/html/html.worker?worker'
import JsonWorker from 'monaco-editor/languages/features/json/json.worker?worker'
import { defineEditorThemes } from '../../fileTypes/editorThemes'

const workers: Record<string, new () => Worker> = {
  css: CssWorker,
  scss: CssWorker,
  less: CssWorker,
  html: HtmlWorker,
  json: JsonWorker,
}

self.MonacoEnvironment = { getWorker: (_, label) => new (workers[label] ?? EditorWorker)() }

// Language servers know the project; the widget's own service calls every import of a neighbouring file an error.
monaco.typescript.typescriptDefaults.setModeConfiguration({})
monaco.typescript.javascriptDefaults.setModeConfiguration({})
defineEditorThemes(monaco)

/** The code-editor widget, set up for all of the page. Whoever imports it brings some megabytes along. */
export { monaco }
