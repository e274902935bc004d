import type { monaco } from './monaco'

/** The options that all code editors start with. */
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
  // Monaco confuses Chinese punctuation with similar Latin characters and would highlight it.
  unicodeHighlight: { ambiguousCharacters: false, allowedCharacters: { '\u3000': true } },
  // Monaco would offer to remove such characters, which joins the lines.
  unusualLineTerminators: 'off',
  fixedOverflowWidgets: true, // hints may extend beyond the editor
}
