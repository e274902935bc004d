import { EditorPanel } from './EditorPanel'
import { EditorTabBar } from './EditorTabBar'

/** The open files: one pane. */
export function WorkspaceEditor() {
  return (
    <div className="editor-pane">
      <EditorTabBar />
      <EditorPanel />
    </div>
  )
}
