import { activeEditor } from '../editor/editorActions'
import { showSidebarView } from '../layout/useLayout'
import { changeSearch, useSearch } from './useSearch'

/** Shows the search view and focuses its field. Searches for the text that is selected in the editor. */
export function showSearch({ replace = false } = {}): void {
  const query = selectedText()
  showSidebarView('search')
  useSearch.setState(({ focusRequests, isReplaceShown }) => ({
    focusRequests: focusRequests + 1,
    isReplaceShown: isReplaceShown || replace,
  }))
  if (query && !useSearch.getState().useRegex) changeSearch({ query })
}

function selectedText(): string {
  const editor = activeEditor()
  const selection = editor?.hasTextFocus() && editor.getSelection()
  const text = (selection && editor?.getModel()?.getValueInRange(selection)) || ''
  return text.includes('\n') ? '' : text
}
