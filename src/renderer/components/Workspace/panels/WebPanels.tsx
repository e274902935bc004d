import { Count } from '../../controls/lists/Count'
import { closeWebPanel, useWebPanels, type WebviewPanelRecord } from './webviews'
import { WebviewPanel } from './WebviewPanel'
import './panels.css'

const titleOf = ({ title, viewType }: WebviewPanelRecord) => title || viewType

export function WebPanels() {
  const { panels, selectedId } = useWebPanels()
  const selected = panels.filter(({ panelId }) => panelId === selectedId)
  if (panels.length === 0)
    return (
      <p className="panel-empty">暂无活动的 Webview 面板。扩展可以通过 createWebviewPanel API 创建新面板。</p>
    )
  return (
    <div className="web-panels">
      {panels.length > 1 && (
        <div role="tablist" aria-label="网页">
          {panels.map((panel) => (
            <button
              key={panel.panelId}
              type="button"
              role="tab"
              aria-selected={panel.panelId === selectedId}
              onClick={() => useWebPanels.setState({ selectedId: panel.panelId })}
            >
              {titleOf(panel)}
            </button>
          ))}
        </div>
      )}
      {(selected.length > 0 ? selected : panels).map((panel) => (
        <WebviewPanel key={panel.panelId} panel={panel} onClose={closeWebPanel} />
      ))}
    </div>
  )
}

export const WebPanelCount = () => <Count value={useWebPanels(({ panels }) => panels.length)} />
