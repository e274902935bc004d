import { create } from 'zustand'
import { showToast } from '../../controls/overlays/Toast'
import { showBottomTab } from '../layout/useLayout'
import { modelOf, textOf } from '../tabs/models'
import { activeTab } from '../tabs/useTabs'

/** So long nothing must be typed before the preview follows. */
const PAUSE_MS = 500

export interface WebviewPanelRecord {
  panelId: string
  /** Its kind, which also names it when it has no title. */
  viewType: string
  title?: string
  /** A whole document. */
  html?: string
  options?: { enableScripts?: boolean }
}

interface WebPanels {
  panels: WebviewPanelRecord[]
  /** While none is chosen, all are shown. */
  selectedId: string | null
}

export const useWebPanels = create<WebPanels>()(() => ({ panels: [], selectedId: null }))

/** In front, and in place of the one that has its id. */
export function showWebPanel(panel: WebviewPanelRecord): void {
  useWebPanels.setState(({ panels }) => ({
    panels: [...panels.filter(({ panelId }) => panelId !== panel.panelId), panel],
    selectedId: panel.panelId,
  }))
  showBottomTab('webview')
}

export function closeWebPanel(id: string): void {
  const { panels, selectedId } = useWebPanels.getState()
  const left = panels.filter(({ panelId }) => panelId !== id)
  useWebPanels.setState({
    panels: left,
    selectedId: selectedId === id ? (left[0]?.panelId ?? null) : selectedId,
  })
  if (left.length === 0) showBottomTab('terminal')
}

/** Shows the web page that is being written, and follows the typing. */
export function previewPage(): void {
  const tab = activeTab()
  const model = tab && modelOf(tab.id)
  if (!tab || !model || tab.language !== 'html') return showToast('⚠️ 当前没有打开的网页')
  const { id, name } = tab
  const isShown = useWebPanels.getState().panels.some(({ panelId }) => panelId === id)
  showWebPanel({ panelId: id, viewType: 'html', title: name, html: textOf(id) })
  if (isShown) return
  let timer: ReturnType<typeof setTimeout> | undefined
  const changes = model.onDidChangeContent(() => {
    clearTimeout(timer)
    timer = setTimeout(() => !model.isDisposed() && changeHtml(id, model.getValue()), PAUSE_MS)
  })
  const unsubscribe = useWebPanels.subscribe(({ panels }) => {
    if (panels.some(({ panelId }) => panelId === id)) return
    changes.dispose()
    unsubscribe()
  })
}

function changeHtml(id: string, html: string): void {
  useWebPanels.setState(({ panels }) => ({
    panels: panels.map((panel) => (panel.panelId === id ? { ...panel, html } : panel)),
  }))
}
