import { monaco } from '../../CodeEditor/monaco'
import { titleCase } from './titleCase'
import { goBack, goForward, goToLastEdit } from './visited'

type Editor = monaco.editor.ICodeEditor

/** What the menu offers and the widget lacks. */
const OWN_ACTIONS: [id: string, label: string, run: (editor: Editor) => void][] = [
  ['quorvel.titleCase', '转换为首字母大写', capitalizeWords],
  ['quorvel.toggleWordWrap', '切换自动换行', toggleWordWrap],
  ['quorvel.toggleColumnSelection', '切换列选择模式', toggleColumnSelection],
  ['quorvel.goBack', '后退', goBack],
  ['quorvel.goForward', '前进', goForward],
  ['quorvel.goToLastEdit', '转到上次编辑位置', goToLastEdit],
]

for (const [id, label, run] of OWN_ACTIONS) monaco.editor.addEditorAction({ id, label, run })

function capitalizeWords(editor: Editor): void {
  const selection = editor.getSelection()
  if (!selection) return
  const marked = editor.getModel()!.getValueInRange(selection)
  const text = titleCase(marked)
  if (text === marked) return
  editor.executeEdits('menu', [{ range: selection, text, forceMoveMarkers: true }])
  editor.focus()
}

function toggleWordWrap(editor: Editor): void {
  const isOn = editor.getOption(monaco.editor.EditorOption.wordWrap) === 'on'
  editor.updateOptions({ wordWrap: isOn ? 'off' : 'on' })
}

function toggleColumnSelection(editor: Editor): void {
  const isOn = editor.getOption(monaco.editor.EditorOption.columnSelection)
  editor.updateOptions({ columnSelection: !isOn })
}
