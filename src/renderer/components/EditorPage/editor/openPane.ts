import { addToAiChatAction } from '../../CodeEditor/addToChat'
import { editorOptions } from '../../CodeEditor/editorOptions'
import { monaco } from '../../CodeEditor/monaco'
import { modelOf, onFileTextTaken } from '../tabs/models'
import { cursors, usePlaces, type Place } from '../tabs/places'
import { activeTab, type EditorTab } from '../tabs/useTabs'
import { activeEditor, registerEditor } from './editorActions'
import { rememberEdit, visit } from './navigationHistory'

type Editor = monaco.editor.IStandaloneCodeEditor
type Model = monaco.editor.ITextModel

/** In a longer text, Monaco's search for matching brackets delays every key press. */
const MAX_WITH_PAIRS = 500_000
const NO_PAIRS = { bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false } }

/** A narrower pane has no room for the minimap. */
const MIN_WITH_MINIMAP_PX = 560

interface Pane {
  /**
   * Shows a tab's text with its last scroll position and
   * selection. The editor is empty for a tab without text.
   */
  show(tab?: EditorTab): void
  close(): void
}

/** Creates a text editor in `host`. It is reused for all tabs that are shown there. */
export function openPane(host: HTMLElement): Pane {
  const editor = monaco.editor.create(host, editorOptions)
  const views = new WeakMap<Model, monaco.editor.ICodeEditorViewState | null>()
  /** Undefined while the text is being replaced, because the cursor's moves don't come from the user then. */
  let tabId: string | undefined

  const updateCursor = () => {
    const position = editor.getPosition()
    if (!tabId || !position || editor !== activeEditor()) return
    const cursor = placeOf(position)
    cursors.set(tabId, cursor)
    usePlaces.setState({ cursor })
    visit(tabId, cursor)
  }
  editor.onDidLayoutChange(({ width }) => {
    editor.updateOptions({ minimap: { enabled: width >= MIN_WITH_MINIMAP_PX } })
  })
  registerEditor(editor)
  addToAiChatAction(editor, shownFile)
  editor.onDidChangeCursorPosition(updateCursor)
  editor.onDidFocusEditorWidget(updateCursor)
  editor.onDidChangeModelContent(() => {
    if (tabId && editor.hasTextFocus()) rememberEdit(tabId, placeOf(editor.getPosition()!))
  })
  const stopListening = usePlaces.subscribe(({ wanted }) => {
    if (wanted && wanted.tabId === tabId) goToRequestedPlace(editor)
  })

  /** The view of a text whose file was cut while another program is writing it anew. */
  let cutOff:
    { view: monaco.editor.ICodeEditorViewState | null; lineCount: number; cursor?: string } | undefined
  const cursorText = () => editor.getPosition()?.toString()
  const stopKeepingView = onFileTextTaken((model) => {
    if (model !== editor.getModel()) return () => {}
    const hasMoved = cutOff?.cursor !== cursorText()
    const before =
      cutOff && !hasMoved ? cutOff : { view: editor.saveViewState(), lineCount: lastShownLine(editor) }
    return () => {
      const isCut = model.getLineCount() < before.lineCount
      if (!isCut && before === cutOff) editor.restoreViewState(before.view)
      cutOff = isCut ? { ...before, cursor: cursorText() } : undefined
    }
  })

  const showModel = (id: string | undefined, model: Model | null) => {
    tabId = undefined
    cutOff = undefined
    const before = editor.getModel()
    if (before) views.set(before, editor.saveViewState())
    const isLong = model !== null && model.getValueLength() > MAX_WITH_PAIRS
    if (isLong) model.updateOptions(NO_PAIRS)
    editor.updateOptions({ matchBrackets: isLong ? 'never' : 'always' })
    editor.setModel(model)
    if (!id || !model) return
    const view = views.get(model)
    const cursor = cursors.get(id)
    if (view) editor.restoreViewState(view)
    else if (cursor) reveal(editor, cursor)
    if (usePlaces.getState().wanted?.tabId === id) goToRequestedPlace(editor)
    tabId = id
    updateCursor()
  }

  return {
    show(tab) {
      const model = (tab && modelOf(tab.id)) ?? null
      const readOnly = tab?.readOnly
      editor.updateOptions({ readOnly: Boolean(readOnly), readOnlyMessage: { value: readOnly ?? '' } })
      if (model === editor.getModel()) return // keeps the focus in the find bar
      showModel(tab?.id, model)
      if (model && editor === activeEditor() && mayTakeFocus(host)) editor.focus()
    },
    close() {
      stopListening()
      stopKeepingView()
      const wasActive = editor === activeEditor()
      editor.dispose()
      if (wasActive && mayTakeFocus(host)) activeEditor()?.focus() // the editor of the other pane
    },
  }
}

const lastShownLine = (editor: Editor): number =>
  Math.max(editor.getPosition()?.lineNumber ?? 1, editor.getVisibleRanges().at(-1)?.endLineNumber ?? 1)

const shownFile = () => {
  const { name = 'untitled', path = '' } = activeTab() ?? {}
  return { name, path }
}

const placeOf = ({ lineNumber, column }: monaco.IPosition): Place => ({ line: lineNumber, column })

function reveal(editor: Editor, { line, column, end }: Place): void {
  const range = new monaco.Range(line, column, end?.line ?? line, end?.column ?? column)
  editor.setSelection(range)
  editor.revealRangeInCenterIfOutsideViewport(range)
}

/** Moves the cursor to the requested place, if this is the last focused pane. */
function goToRequestedPlace(editor: Editor): void {
  const { wanted } = usePlaces.getState()
  if (!wanted || editor !== activeEditor()) return
  usePlaces.setState({ wanted: null })
  reveal(editor, wanted.place)
  if (!wanted.place.isAutomatic || !isTypingElsewhere()) editor.focus()
}

const isTypingElsewhere = () =>
  Boolean(document.activeElement?.matches('input, textarea')) &&
  !document.activeElement!.closest('.editor-area')

/** Returns whether the editor may take the focus: it may not while the user types elsewhere on the page. */
function mayTakeFocus(host: HTMLElement): boolean {
  const { activeElement } = document
  return activeElement === document.body || Boolean(host.closest('.editor-area')?.contains(activeElement))
}
