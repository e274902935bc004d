/*
 * Shows one web panel out of those in the store, chosen by selectedId. With two or more panels,
 * tabs appear above it that write the selection back to the store.
 */
import { Count } from '../../controls/lists/Count'
import { Tabs } from '../../controls/layout/Tabs'
import { closeWebPanel, useWebPanels } from './webviews'
import { WebviewPanel } from './WebviewPanel'
import './panels.css'

export function WebPanels() {
  const { panels, selectedId } = useWebPanels()
  const selected = panels.find(({ panelId }) => panelId === selectedId)
  // An id that matches no panel ends here too, even while others are open.
  if (!selected)
    return (
      <p className="panel-empty">暂无活动的 Webview 面板。扩展可以通过 createWebviewPanel API 创建新面板。</p>
    )
  return (
    <div className="web-panels">
      {panels.length > 1 && (
        <Tabs
          label="网页"
          look="line"
          choices={panels.map(({ panelId, title, viewType }) => ({ id: panelId, label: title || viewType }))}
          current={selected.panelId}
          onChange={(selectedId) => useWebPanels.setState({ selectedId })}
        />
      )}
      <WebviewPanel key={selected.panelId} panel={selected} onClose={closeWebPanel} />
    </div>
  )
}

/**
 * Selects just the number, so a change to a panel's content or title doesn't render it again.
 */
export const WebPanelCount = () => <Count value={useWebPanels(({ panels }) => panels.length)} />
