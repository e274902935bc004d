/*
 * Answers a request for context by reading the editor or the terminal and handing the result to
 * the request's `give`, which isn't called if there is nothing to pass.
 */
import type { EditorRequest } from '../../../pageEvents'
import { markedPart } from '../../CodeEditor/addToChat'
import { activeEditor } from '../editor/editorActions'
import { activeTab } from '../tabs/useTabs'
import { activeTerminal, screenOf } from '../terminals/terminals'

const MAX_LINES = 300

/** Passes the selected code, or the text of the active terminal, to the chat. */
export function sendContextToChat({ part, give }: EditorRequest): void {
  if (part === 'code') {
    const editor = activeEditor()
    const tab = activeTab()
    // Comparing with `false` also stops when there is no selection object at all.
    if (!editor || !tab || editor.getSelection()?.isEmpty() !== false) return
    const marked = markedPart(editor, { name: tab.name, path: tab.path ?? '' })
    if (marked) give(marked)
    return
  }
  const terminal = activeTerminal()
  const content = (terminal && screenOf(terminal.id)?.readText(MAX_LINES)) ?? ''
  // Terminal text has no file, so a fixed name serves as its path.
  if (content.trim()) give({ path: '终端输出.txt', name: '终端输出.txt', content })
}
