import type { Workspace } from '../shared/hostApi/workspace'

const query = () => new URLSearchParams(location.search)

/** Returns whether this window shows only the code editor with the chat beside it. */
export const isEditorWindow = (): boolean => query().get('mode') === 'editor'

/** Returns the folder that the editor window was opened with. */
export function editorWindowFolder(): Workspace | null {
  const path = query().get('path')
  return path ? { path, name: query().get('name') || path } : null
}
