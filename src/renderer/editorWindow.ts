import type { Workspace } from '../shared/hostApi/workspace'

const query = () => new URLSearchParams(location.search)

/** Whether this is the window that holds the code editor alone, with the chat beside it. */
export const isEditorWindow = (): boolean => query().get('mode') === 'editor'

/** The folder with which it was opened. */
export function editorWindowFolder(): Workspace | null {
  const path = query().get('path')
  return path ? { path, name: query().get('name') || path } : null
}
