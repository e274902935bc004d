import type { monaco } from './monaco'

/** What every code editor of the page begins with. */
export const editorOptions: monaco.editor.IStandaloneEditorConstructionOptions = {
  model: null,
  automaticLayout: true,
  fontSize: 14,
  fontFamily: "'Fira Code', 'Cascadia Code', 'JetBrains Mono', 'SF Mono', Menlo, Consolas, monospace",
  tabSize: 2,
  lineNumbersMinChars: 4,
  glyphMargin: true, // for breakpoints
  padding: { top: 8 },
  scrollBeyondLastLine: false,
  smoothScrolling: true,
  cursorBlinking: 'smooth',
  cursorSmoothCaretAnimation: 'on',
  renderWhitespace: 'selection',
  bracketPairColorization: { enabled: true },
  scrollbar: {
    verticalScrollbarSize: 14,
    horizontalScrollbarSize: 14,
    useShadows: false,
    alwaysConsumeMouseWheel: false,
  },
  // Chinese punctuation looks like Latin to the widget, which would frame every second comma.
  unicodeHighlight: { ambiguousCharacters: false, allowedCharacters: { '\u3000': true } },
  fixedOverflowWidgets: true, // hints may reach over the pane's edge
}
