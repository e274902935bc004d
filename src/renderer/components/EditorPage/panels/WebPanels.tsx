/*
 * Shows the selected web preview, with tabs to switch once there are at least two, or a hint if
 * none is selected. The selection lives in the store that previewPage and closePreview also
 * change.
 */
import { Count } from '../../controls/lists/Count'
import { Tabs } from '../../controls/layout/Tabs'
import { closePreview, useWebPreviews } from './webviews'
import { WebviewPanel } from './WebviewPanel'
import './panels.css'

export function WebPanels() {
  const { previews, selectedId } = useWebPreviews()
  const selected = previews.find(({ tabId }) => tabId === selectedId)
  if (!selected)
    return <p className="panel-empty">打开一个网页文件，再从命令面板选择「预览当前网页」，它就显示在这里。</p>
  // The key gives each preview a panel of its own, so the scroll position remembered for one page
  // is not applied to another.
  return (
    <div className="web-panels">
      {previews.length > 1 && (
        <Tabs
          label="网页"
          look="line"
          choices={previews.map(({ tabId, title }) => ({ id: tabId, label: title }))}
          current={selected.tabId}
          onChange={(selectedId) => useWebPreviews.setState({ selectedId })}
        />
      )}
      <WebviewPanel key={selected.tabId} preview={selected} onClose={closePreview} />
    </div>
  )
}

export const WebPanelCount = () => <Count value={useWebPreviews(({ previews }) => previews.length)} />
