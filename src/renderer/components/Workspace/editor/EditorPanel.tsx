import { useEffect, useRef } from 'react'
import { useActiveTab } from '../tabs/useTabs'
import { openPane } from './openPane'
import { TabCover } from './TabCover'

/** One view of the active tab. Its editor stays while other things than text cover it. */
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
      {/* The second class gives the menu of a right click its colours. */}
      <div ref={host} className="editor-text monaco-component" data-covered={isCovered || undefined} />
      {isCovered && <TabCover tab={tab} />}
    </div>
  )
}
