import { sendPageEvent, type EditorPart } from '../../pageEvents'
import type { monaco } from './monaco'

interface ShownFile {
  name: string
  /** Empty for an untitled text. */
  path: string
}

/** Adds an editor action that sends the selected text, or the current line, to the chat. */
export function addToAiChatAction(
  editor: monaco.editor.IStandaloneCodeEditor,
  getFile: () => ShownFile,
): void {
  editor.addAction({
    id: 'quorvel.addToAiChat',
    label: '添加到 AI 对话',
    contextMenuGroupId: 'navigation',
    contextMenuOrder: 1.5,
    run: () => {
      const part = markedPart(editor, getFile())
      if (part) sendPageEvent('ai-chat:add', part)
    },
  })
}

/** Returns the selected text or the current line; undefined if that is blank. */
export function markedPart(
  editor: monaco.editor.ICodeEditor,
  { name, path }: ShownFile,
): EditorPart | undefined {
  const snippet = markedLines(editor)
  if (!snippet?.text.trim()) return undefined
  const { start, end, text } = snippet
  return {
    path: `${path || name}#L${start}-${end}`,
    name: `${name}:${start === end ? start : `${start}-${end}`}`,
    content: text,
  }
}

function markedLines(editor: monaco.editor.ICodeEditor) {
  const model = editor.getModel()
  const selection = editor.getSelection()
  if (!model || !selection) return null
  const { startLineNumber: start, endLineNumber: end } = selection
  const text = selection.isEmpty() ? model.getLineContent(start) : model.getValueInRange(selection)
  return { start, end, text }
}
