/*
 * Shows one mermaid source either as a drawing or as numbered source lines, with zoom, copy and
 * download controls. `useDiagram` supplies the SVG or an error message, and the plain source takes
 * the drawing's place while there is no SVG. The zoom state reaches the drawing only as a style on
 * its wrapper, so saved files keep the natural size. The view element is shared: the PNG export
 * looks up the SVG in it, and `useDiagram` looks from it for a light surrounding.
 */
import { useEffect, useRef, useState, type RefObject } from 'react'
import { useUiTheme } from '../../../stores/uiTheme'
import { IconButton } from '../../controls/buttons/Button'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { Tabs } from '../../controls/layout/Tabs'
import { showToast } from '../../controls/overlays/Toast'
import { NumberedLines } from '../code/CodeBlock'
import { CopyButton } from '../../controls/buttons/CopyButton'
import { downloadFile } from '../downloadFile'
import { drawDiagram, cachedDiagram } from './drawDiagram'
import { exportDiagramPng } from './exportDiagramPng'
import { useZoom } from './useZoom'
import './diagramBlock.css'

interface DiagramBlockProps {
  source: string
  /** The label of the source tab. */
  sourceTab?: '源码' | '代码'
}

/**
 * On the source tab the diagram view is hidden, not unmounted, so the ref and the drawing in it
 * remain available to the download menu.
 */
export function DiagramBlock({ source, sourceTab = '源码' }: DiagramBlockProps) {
  const [tab, setTab] = useState<'diagram' | 'source'>('diagram')
  const view = useRef<HTMLDivElement>(null)
  const drawn = useDiagram(source, view)
  const { style, drag, enlarge, reduce, reset } = useZoom()
  const isDrawn = drawn.svg !== undefined

  const savePng = () => {
    const svg = view.current?.querySelector('svg')
    if (!svg) return showToast('PNG 导出失败：未找到图表')
    exportDiagramPng(svg).catch(() => showToast('PNG 导出失败'))
  }
  const saveSvg = () => {
    // Saves the string held in state, which is the same sanitised SVG that the page shows.
    if (drawn.svg) downloadFile('diagram.svg', drawn.svg, 'image/svg+xml;charset=utf-8')
  }
  return (
    <div className="mermaid-diagram-container">
      <div className="mermaid-toolbar">
        <span className="code-lang">mermaid</span>
        <div className="mermaid-tabs">
          <Tabs
            label="显示"
            choices={[
              { id: 'diagram', label: '图表' },
              { id: 'source', label: sourceTab },
            ]}
            current={tab}
            onChange={setTab}
          />
        </div>
        {tab === 'diagram' && isDrawn && (
          <>
            <IconButton icon="Plus" label="放大" size={14} className="mermaid-tool-btn" onClick={enlarge} />
            <IconButton icon="Minus" label="缩小" size={14} className="mermaid-tool-btn" onClick={reduce} />
            <IconButton
              icon="RotateCcw"
              label="重置缩放"
              size={14}
              className="mermaid-tool-btn"
              onClick={reset}
            />
          </>
        )}
        <div className="code-actions">
          <CopyButton text={() => source} className="mermaid-tool-btn" />
          <MenuButton
            kind="quiet"
            icon="ArrowDown"
            className="mermaid-download-btn"
            menu={
              <>
                {isDrawn && <MenuItem icon="Image" label="SVG" onChoose={saveSvg} />}
                {isDrawn && <MenuItem icon="Image" label="PNG" onChoose={savePng} />}
                <MenuItem icon="FileCode" label="源码" onChoose={() => downloadFile('diagram.mmd', source)} />
              </>
            }
          >
            下载
          </MenuButton>
        </div>
      </div>
      <div
        className="mermaid-diagram-view"
        ref={view}
        hidden={tab !== 'diagram'}
        onPointerDown={isDrawn ? drag : undefined}
      >
        {drawn.svg ? (
          <div className="mermaid-canvas" style={style} dangerouslySetInnerHTML={{ __html: drawn.svg }} />
        ) : (
          <pre className={drawn.problem ? 'mermaid-error' : undefined} title={drawn.problem}>
            {source}
          </pre>
        )}
      </div>
      {tab === 'source' && (
        <div className="mermaid-code-view">
          <NumberedLines text={source} />
        </div>
      )}
    </div>
  )
}

interface Drawn {
  /**
   * At most one of the two fields is set. With neither, the diagram is still being drawn.
   */
  svg?: string
  problem?: string
}

/** Draws a diagram. The last one stays visible until the next is ready. */
function useDiagram(source: string, view: RefObject<HTMLElement | null>): Drawn {
  const theme = useUiTheme()
  // Reading the cache during the first render shows a known diagram at once, without a flash of
  // its source. The surroundings can't be examined before mounting, so this lookup goes by the
  // theme alone and the effect below settles the final colours.
  const [drawn, setDrawn] = useState<Drawn>(() => ({
    svg: cachedDiagram({ source, isLight: theme === 'light' }),
  }))
  useEffect(() => {
    // Each run of the effect has its own flag. Its cleanup clears the flag, so a slow result for
    // an earlier source or theme can't replace a newer one.
    let isWanted = true
    // Documents have a light background in each theme.
    const isOnPaper = Boolean(view.current?.closest('[data-theme="light"]'))
    const isLight = theme === 'light' || isOnPaper
    // Both outcomes replace the whole state: a failure removes the last drawing, so the source
    // appears with the message as its tooltip.
    drawDiagram({ source, isLight }).then(
      (svg) => isWanted && setDrawn({ svg }),
      (error: Error) => isWanted && setDrawn({ problem: error.message }),
    )
    return () => void (isWanted = false)
  }, [source, theme, view])
  return drawn
}
