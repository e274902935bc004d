/*
 * Adds the app's own actions to the Monaco editor and redirects its command palette to the app's.
 * This happens once, when the module is first imported, and applies to editors in general rather
 * than to one. Each action is handed the editor it was called on, so the toggles change that
 * editor's options alone.
 */
import { monaco } from '../../CodeEditor/monaco'
import { showToast } from '../../controls/overlays/Toast'
import { togglePalette } from '../layout/useLayout'
import { titleCase } from './titleCase'
import { goBack, goForward, goToLastEdit } from './visited'

type Editor = monaco.editor.ICodeEditor

const { KeyCode, KeyMod } = monaco
/**
 * Decides the keys for back and forward; in Monaco, WinCtrl is the Control key on macOS.
 */
const isMac = hostApi.platform === 'darwin'

/** What the menu offers and the widget lacks. */
const OWN_ACTIONS: { id: string; label: string; key?: number; run(editor: Editor): void }[] = [
  { id: 'quorvel.titleCase', label: '转换为首字母大写', run: capitalizeWords },
  { id: 'quorvel.toggleWordWrap', label: '切换自动换行', run: toggleWordWrap },
  { id: 'quorvel.toggleColumnSelection', label: '切换列选择模式', run: toggleColumnSelection },
  {
    id: 'quorvel.goBack',
    label: '后退',
    key: isMac ? KeyMod.WinCtrl | KeyCode.Minus : KeyMod.Alt | KeyCode.LeftArrow,
    run: goBack,
  },
  {
    id: 'quorvel.goForward',
    label: '前进',
    key: isMac ? KeyMod.WinCtrl | KeyMod.Shift | KeyCode.Minus : KeyMod.Alt | KeyCode.RightArrow,
    run: goForward,
  },
  { id: 'quorvel.goToLastEdit', label: '转到上次编辑位置', run: goToLastEdit },
]

// The key is taken out because Monaco expects a list of keybindings, which is empty for actions
// without one.
for (const { key, ...action } of OWN_ACTIONS)
  monaco.editor.addEditorAction({ ...action, keybindings: key ? [key] : [] })

/** The widget has a palette of its own, in its context menu and at F1. */
export const OPENS_PALETTE = 'editor.action.quickCommand'
monaco.editor.registerCommand(OPENS_PALETTE, () => togglePalette('commands'))

function capitalizeWords(editor: Editor): void {
  const selection = editor.getSelection()
  if (!selection) return
  const marked = editor.getModel()!.getValueInRange(selection)
  const text = titleCase(marked)
  // Unchanged text, as with an empty selection, makes no edit.
  if (text === marked) return
  editor.executeEdits('menu', [{ range: selection, text, forceMoveMarkers: true }])
  editor.focus()
}

function toggleWordWrap(editor: Editor): void {
  // Any mode other than "on" counts as off, so the first toggle turns wrapping on.
  const isOn = editor.getOption(monaco.editor.EditorOption.wordWrap) === 'on'
  editor.updateOptions({ wordWrap: isOn ? 'off' : 'on' })
}

function toggleColumnSelection(editor: Editor): void {
  const isOn = editor.getOption(monaco.editor.EditorOption.columnSelection)
  editor.updateOptions({ columnSelection: !isOn })
  // isOn still holds the state before the switch, hence the message for "off" when it is true.
  showToast(isOn ? '列选择模式已关闭' : '列选择模式已开启：拖动鼠标选择一块')
}
