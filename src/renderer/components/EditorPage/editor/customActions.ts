/*
 * Extends Monaco globally when the module is loaded: it adds the program's own editor actions,
 * binds F12 and takes over the command palette's command. Importing it for its side effects is
 * therefore enough, and the actions can then be found by id in an editor. Each action receives the
 * editor it runs in and works on that editor's selections or options.
 */
import { monaco } from '../../CodeEditor/monaco'
import { showToast } from '../../controls/overlays/Toast'
import { togglePalette } from '../layout/useLayout'
import { titleCase } from './titleCase'
import { goBack, goForward, goToLastEdit } from './navigationHistory'

type Editor = monaco.editor.ICodeEditor

const { KeyCode, KeyMod } = monaco
/**
 * In Monaco, WinCtrl is the Control key on macOS, so going back is Control+Minus there and
 * Alt+Left elsewhere.
 */
const isMac = hostApi.platform === 'darwin'

/** Actions that the menu offers and Monaco lacks. */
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

// The key is taken out because Monaco expects a list named keybindings. An action without a key
// gets an empty list.
for (const { key, ...action } of OWN_ACTIONS)
  monaco.editor.addEditorAction({ ...action, keybindings: key ? [key] : [] })

// In a browser, Monaco also binds Ctrl+F12 to this action and
// would show that key in its menu, but Ctrl+F12 is 转到实现 here.
monaco.editor.addKeybindingRule({
  keybinding: KeyCode.F12,
  command: 'editor.action.revealDefinition',
  when: 'editorTextFocus',
})

/** Replaces Monaco's own command palette (F1 and the context menu) with the program's. */
export const OPENS_PALETTE = 'editor.action.quickCommand'
monaco.editor.registerCommand(OPENS_PALETTE, () => togglePalette('commands'))

/**
 * This must stay a function declaration: OWN_ACTIONS refers to it while the module loads, when a
 * const down here would not be initialized yet.
 */
function capitalizeWords(editor: Editor): void {
  const model = editor.getModel()!
  // Each selection yields one edit or none. A bare cursor inside "hello" gives an edit to "Hello";
  // one with no word beside it, or text that is in title case already, gives nothing.
  const edits = (editor.getSelections() ?? []).flatMap((selection) => {
    const range = selection.isEmpty() ? wordAt(model, selection.getPosition()) : selection
    if (!range) return []
    const text = model.getValueInRange(range)
    return titleCase(text) === text ? [] : { range, text: titleCase(text) }
  })
  // Passing the present selections keeps them after the edit, and skipping an empty list avoids an
  // undo step that changes nothing.
  if (edits.length > 0) editor.executeEdits('menu', edits, editor.getSelections() ?? undefined)
  editor.focus()
}

function wordAt(model: monaco.editor.ITextModel, { lineNumber, column }: monaco.IPosition) {
  const word = model.getWordAtPosition({ lineNumber, column })
  return word && new monaco.Range(lineNumber, word.startColumn, lineNumber, word.endColumn)
}

function toggleWordWrap(editor: Editor): void {
  // Just the value "on" counts as on, so any other wrapping mode is switched to "on" first. The
  // option is changed in this editor alone.
  const isOn = editor.getOption(monaco.editor.EditorOption.wordWrap) === 'on'
  editor.updateOptions({ wordWrap: isOn ? 'off' : 'on' })
}

function toggleColumnSelection(editor: Editor): void {
  const isOn = editor.getOption(monaco.editor.EditorOption.columnSelection)
  editor.updateOptions({ columnSelection: !isOn })
  showToast(isOn ? '列选择模式已关闭' : '列选择模式已开启：拖动鼠标选择一块')
}
