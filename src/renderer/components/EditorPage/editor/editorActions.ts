import type { monaco } from '../../CodeEditor/monaco'
import { showToast } from '../../controls/overlays/Toast'
import './customActions'

type Editor = monaco.editor.IStandaloneCodeEditor

/** The text editors of all panes, the last focused one first. */
let editors: Editor[] = []

/** Returns the editor that commands act on: the last focused one. */
export const activeEditor = (): Editor | undefined => editors[0]

/** Adds a pane's editor to those that commands can act on. */
export function registerEditor(editor: Editor): void {
  const others = () => editors.filter((other) => other !== editor)
  editors = [...editors, editor]
  editor.onDidFocusEditorWidget(() => (editors = [editor, ...others()]))
  editor.onDidDispose(() => (editors = others()))
}

/** Focuses the editor of the pane that contains the element. */
export function focusEditorOf(element: HTMLElement): void {
  const pane = element.closest('.editor-pane')
  editors.find((editor) => pane?.contains(editor.getContainerDomNode()))?.focus()
}

/**
 * The editor action for each of the menu's entries. Monaco has most of them; `customActions.ts` adds the rest.
 */
export const MENU_ACTION_MAP = {
  'edit:find': 'actions.find',
  'edit:replace': 'editor.action.startFindReplaceAction',
  'edit:format': 'editor.action.formatDocument',
  'selection:expand': 'editor.action.smartSelect.expand',
  'selection:shrink': 'editor.action.smartSelect.shrink',
  'selection:select-line': 'expandLineSelection',
  'selection:add-cursor-above': 'editor.action.insertCursorAbove',
  'selection:add-cursor-below': 'editor.action.insertCursorBelow',
  'selection:add-cursors-line-ends': 'editor.action.insertCursorAtEndOfEachLineSelected',
  'selection:column-mode': 'quorvel.toggleColumnSelection',
  'selection:sort-lines': 'editor.action.sortLinesAscending',
  'selection:trim-whitespace': 'editor.action.trimTrailingWhitespace',
  'selection:uppercase': 'editor.action.transformToUppercase',
  'selection:lowercase': 'editor.action.transformToLowercase',
  'selection:titlecase': 'quorvel.titleCase',
  'view:word-wrap': 'quorvel.toggleWordWrap',
  'go:symbol-in-file': 'editor.action.quickOutline',
  'go:line': 'editor.action.gotoLine',
  'go:definition': 'editor.action.revealDefinition',
  'go:declaration': 'editor.action.revealDeclaration',
  'go:type-definition': 'editor.action.goToTypeDefinition',
  'go:implementation': 'editor.action.goToImplementation',
  'go:references': 'editor.action.referenceSearch.trigger',
  'go:bracket': 'editor.action.jumpToBracket',
  'go:next-problem': 'editor.action.marker.nextInFiles',
  'go:previous-problem': 'editor.action.marker.prevInFiles',
} as const

/** Runs an action in the last focused editor. */
export function runEditorAction(id: string): void {
  const editor = activeEditor()
  if (!editor?.getModel()) return
  editor.focus()
  const action = editor.getAction(id)
  if (!action) editor.trigger('menu', id, null)
  else if (action.isSupported()) void action.run()
  else showToast(`⚠️ 当前文件不支持「${action.label}」`)
}
