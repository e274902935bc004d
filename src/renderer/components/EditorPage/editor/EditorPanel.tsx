import { useEffect, useRef } from 'react'
import { useActiveTab } from '../tabs/useTabs'
import { openPane } from './openPane'
import { TabCover } from './TabCover'

/**
 * Shows the active tab. The text editor stays in the page while an image or another non-text tab covers it.
 */
export function EditorPanel() {
  const host = useRef<HTMLDivElement>(null)
  const pane = useRef<ReturnType<typeof openPane>>(null)
  const tab = useActiveTab()
  useEffect(() => {
    pane.current = openPane(host.current!)
    return () => pane.current!.close()
  }, [])
  useEffect(() => pane.current!.show(tab), [tab])
  const isCovered = tab !== undefined && tab.kind !== 'text'
  return (
    <div className="editor-panel">
      {/* The second class gives the editor's context menu its colours. */}
      <div ref={host} className="editor-text monaco-component" data-covered={isCovered || undefined} />
      {isCovered && <TabCover tab={tab} />}
    </div>
  )
}
