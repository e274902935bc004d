/*
 * Frames the four tabs of the side panel and handles its width, focus and closing. The current tab
 * and the opened files live in the useSidePanel store, so other code can switch tabs or open a
 * file, and the panel follows. The width is kept here and written to the settings after a pause.
 */
import { useEffect, useRef, useState, type CSSProperties, type RefObject } from 'react'
import type { ConversationPart } from '../../../../shared/conversation'
import { usePageEvent } from '../../../pageEvents'
import { getSetting, setSetting } from '../../../storage/settingsDb'
import type { ChatArtifact } from '../../../stores/artifacts/artifacts'
import { IconButton } from '../../controls/buttons/Button'
import { PlainIfBroken } from '../../controls/PlainIfBroken'
import { ResizeHandle, clamp } from '../../controls/layout/ResizeHandle'
import { workAreaRef } from '../../controls/layout/workAreas'
import { Tabs } from '../../controls/layout/Tabs'
import { chooseSideTab, closeSidePanel, useSidePanel } from '../state/sidePanel'
import { ArtifactsTab } from './artifacts/ArtifactsTab'
import { ChangesTab } from './ChangesTab'
import { FilesTab } from './FilesTab'
import { PreviewTab } from './preview/PreviewTab'
import './sidePanel.css'

/**
 * The const assertion keeps the ids as literal types instead of plain strings.
 */
const tabs = [
  { id: 'artifacts', label: '产物' },
  { id: 'files', label: '全部文件' },
  { id: 'changes', label: '变更' },
  { id: 'preview', label: '预览' },
] as const

interface SidePanelProps {
  conversation: ConversationPart
  artifacts: ChatArtifact[]
}

/** The panel beside the conversation: created files, the folder's files, changes, and a browser for web pages. */
export function SidePanel({ conversation, artifacts }: SidePanelProps) {
  const tab = useSidePanel(({ tab }) => tab)
  const panel = useRef<HTMLElement>(null)
  const [width, resize] = useWidth()
  useFocusOnFile(panel)
  useEffect(() => workAreaRef(panel.current), [])
  // Escape closes a panel that covers the messages. A panel beside them is closed only if it has the focus.
  usePageEvent('global:escape', () => {
    // While the focus is in the preview, Escape leaves the panel open, even if it covers the
    // messages.
    const element = panel.current!
    const isInPreview = document.activeElement?.closest('.preview') != null
    const liesOver = element.closest('[data-covered]') !== null
    if (!isInPreview && (liesOver || element.contains(document.activeElement))) closeSidePanel()
  })
  // Also the key of FilesTab, so another folder starts with a fresh tree. PlainIfBroken is keyed
  // by conversation and tab, so changing either remounts the content, and a failure in one tab
  // doesn't carry over to the next.
  const folder = conversation.workspacePath
  // The handle is on the left, so the width is the distance from the pointer to the panel's right
  // edge: an edge at 1400 and a pointer at 1000 give 400.
  return (
    <>
      <ResizeHandle
        direction="column"
        label="侧边栏宽度"
        onDrag={({ x }) => resize(panel.current!.getBoundingClientRect().right - x)}
      />
      <aside
        ref={panel}
        className="side-panel"
        aria-label="详情面板"
        tabIndex={-1}
        style={width ? ({ '--width': `${width}px` } as CSSProperties) : undefined}
      >
        <header>
          <Tabs label="详情" choices={tabs} current={tab} onChange={chooseSideTab} />
          <IconButton icon="X" label="关闭侧边栏" onClick={closeSidePanel} />
        </header>
        <PlainIfBroken key={`${conversation.id} ${tab}`}>
          {tab === 'artifacts' && <ArtifactsTab conversation={conversation} artifacts={artifacts} />}
          {tab === 'files' && <FilesTab key={folder} conversationId={conversation.id} folder={folder} />}
          {tab === 'changes' && <ChangesTab conversation={conversation} />}
          {tab === 'preview' && <PreviewTab conversation={conversation} />}
        </PlainIfBroken>
      </aside>
    </>
  )
}

const MIN_WIDTH = 320
const MAX_WIDTH = 1600
/**
 * A drag changes the width many times; it is stored only after resting this long.
 */
const STORE_PAUSE_MS = 300

/** Returns the panel's width as the user has set it; undefined for the default from the style sheet. */
function useWidth(): [width: number | undefined, resize: (width: number) => void] {
  // A missing setting, zero or text that is no number becomes undefined.
  const [width, setWidth] = useState(() => Number(getSetting('sidePanelWidth')) || undefined)
  useEffect(() => {
    if (!width) return
    const timer = setTimeout(() => setSetting('sidePanelWidth', String(width)), STORE_PAUSE_MS)
    // Each new width cancels the pending write of the previous one.
    return () => clearTimeout(timer)
  }, [width])
  // Limits the width before rounding it, so dragging to 250 gives 320.
  return [width, (width) => setWidth(Math.round(clamp(width, MIN_WIDTH, MAX_WIDTH)))]
}

/** Moves the focus to an opened file, so that the keys scroll it and Escape closes it. */
function useFocusOnFile(panel: RefObject<HTMLElement | null>): void {
  // Selects the whole object, so the effect runs again when it is replaced, such as for another
  // file.
  const shown = useSidePanel(({ shown }) => shown)
  useEffect(() => {
    // Works because the panel has a tabIndex of -1, which lets scripts focus it without making it
    // a tab stop.
    if (shown.artifacts || shown.files) panel.current?.focus()
  }, [shown, panel])
}
