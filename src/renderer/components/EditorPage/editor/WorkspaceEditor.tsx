/*
 * Lays out one or two panes side by side or stacked and owns how the room is divided between them.
 * The split mode comes from the tabs store, while the share is local state, so it survives a
 * change of direction or a temporary return to one pane.
 */
import { useRef, useState } from 'react'
import { ResizeHandle, clamp } from '../../controls/layout/ResizeHandle'
import { useTabs } from '../tabs/useTabs'
import { EditorPanel } from './EditorPanel'
import { EditorTabBar } from './EditorTabBar'
import { useTabKeys } from './useTabKeys'
import './editor.css'

/** The editor in one or two panes. Both show the active tab, each with its own scroll position. */
export function WorkspaceEditor() {
  const splitMode = useTabs(({ splitMode }) => splitMode)
  const [share, setShare] = useState(50)
  const area = useRef<HTMLDivElement>(null)
  useTabKeys(area)
  // With a vertical split, an area that starts at x = 200 and is 1000 wide turns x = 500 into 30,
  // leaving 70 for the second pane. At x = 250 the result is 5, which is raised to 15.
  const resize = ({ x, y }: { x: number; y: number }) => {
    const { left, top, width, height } = area.current!.getBoundingClientRect()
    const part = splitMode === 'vertical' ? (x - left) / width : (y - top) / height
    setShare(clamp(part * 100, 15, 85))
  }
  return (
    <div ref={area} className="editor-area" data-split={splitMode}>
      <Pane share={splitMode === 'none' ? 100 : share} />
      {splitMode !== 'none' && (
        <>
          <ResizeHandle
            direction={splitMode === 'vertical' ? 'column' : 'row'}
            label="拆分位置"
            onDrag={resize}
          />
          <Pane share={100 - share} />
        </>
      )}
    </div>
  )
}

const Pane = ({ share }: { share: number }) => (
  <div className="editor-pane" style={{ flexGrow: share }}>
    <EditorTabBar />
    <EditorPanel />
  </div>
)
