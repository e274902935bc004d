import * as monaco from 'monaco-editor/editor/editor.api'
import 'monaco-editor/features/register.all'
import 'monaco-editor/languages/definitions/register.all'
import 'monaco-editor/languages/features/css/register'
import 'monaco-editor/languages/features/html/register'
import 'monaco-editor/languages/features/json/register'
import EditorWorker from 'monaco-editor/editor/editor.worker?worker'
import CssWorker from 'monaco-editor/languages/features/css/css.worker?worker'
import HtmlWorker from 'monaco-editor/languages/features/html/html.worker?worker'
import JsonWorker from 'monaco-editor/languages/features/json/json.worker?worker'
import { defineEditorThemes } from '../../fileTypes/editorThemes'
import { subscribeSettings } from '../../storage/settingsDb'
import { getEditorTheme } from '../../stores/editorTheme'
import { registerOurLanguages } from './languages'
import { showOtherFiles } from './otherFiles'
import { disableWordCompletionInProse } from './proseWords'
import './codeEditor.css'

// Imports single parts of Monaco, without its TypeScript service: that has 7 MB and reports errors for imports
// of other files. Language servers, which know the whole project, are used instead.

const workers: Record<string, new () => Worker> = {
  css: CssWorker,
  scss: CssWorker,
  less: CssWorker,
  html: HtmlWorker,
  json: JsonWorker,
  jsonc: JsonWorker,
}

self.MonacoEnvironment = { getWorker: (_, label) => new (workers[label] ?? EditorWorker)() }

disableWordCompletionInProse()
showOtherFiles()
registerOurLanguages(monaco.languages)
defineEditorThemes(monaco)

const applyTheme = () => monaco.editor.setTheme(getEditorTheme())
applyTheme()
subscribeSettings(applyTheme)

/** Monaco, configured for the page. Importing it adds several megabytes to a part of the page. */
export { monaco }
