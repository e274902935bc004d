import { useEffect, useRef } from 'react'
import { useAppSettingsStore } from '../../../stores/useAppSettingsStore'
import { monaco } from '../../CodeEditor/monaco'
import { modelOf } from '../tabs/models'
import { useTabs } from '../tabs/useTabs'

/** One view of the active file. */
export function EditorPanel() {
  const host = useRef<HTMLDivElement>(null)
  const editor = useRef<monaco.editor.IStandaloneCodeEditor>(null)
  const activeTabId = useTabs(({ activeTabId }) => activeTabId)
  const theme = useAppSettingsStore(({ editorCodeTheme }) => editorCodeTheme)
  useEffect(() => {
    editor.current = monaco.editor.create(host.current!, { model: null, automaticLayout: true })
    return () => editor.current?.dispose()
  }, [])
  useEffect(() => monaco.editor.setTheme(theme), [theme])
  useEffect(() => editor.current?.setModel((activeTabId && modelOf(activeTabId)) || null), [activeTabId])
  return <div ref={host} className="editor-panel" />
}
