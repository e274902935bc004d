import { create } from 'zustand'
import { showToast } from '../../controls/overlays/Toast'
import { onFilesChanged } from '../folder/changes'
import { isWithin, parentOf, pathIn } from '../../../fileTypes/paths'
import { folderPath } from '../folder/useFolder'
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
  /** Where it stands, so to speak: what it names relative to itself is found from here. */
  address?: string
  /** Counts what has changed beside it, such as its style sheet. */
  version?: number
}

interface WebPanels {
  panels: WebviewPanelRecord[]
  /** The one that is shown; null while there is none. */
  selectedId: string | null
}

export const useWebPanels = create<WebPanels>()(() => ({ panels: [], selectedId: null }))

/** In front, and in place of the one that has its id. */
function showWebPanel(panel: WebviewPanelRecord): void {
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
export async function previewPage(): Promise<void> {
  const tab = activeTab()
  const model = tab && modelOf(tab.id)
  if (!tab || !model || tab.language !== 'html') return showToast('⚠️ 当前没有打开的网页')
  const { id, name, path } = tab
  if (useWebPanels.getState().panels.some(({ panelId }) => panelId === id)) {
    useWebPanels.setState({ selectedId: id })
    return showBottomTab('webview')
  }
  const address = path ? await hostApi.desktop.previewAddressOf(path) : undefined
  showWebPanel({ panelId: id, viewType: 'html', title: name, html: textOf(id), address })
  let timer: ReturnType<typeof setTimeout> | undefined
  const changes = model.onDidChangeContent(() => {
    clearTimeout(timer)
    timer = setTimeout(
      () => !model.isDisposed() && changePanel(id, () => ({ html: model.getValue() })),
      PAUSE_MS,
    )
  })
  const ignoreFiles = onFilesChanged((names) => {
    if ([...names].some((name) => path && isPartOf(path, pathIn(folderPath() ?? '', name))))
      changePanel(id, ({ version = 0 }) => ({ version: version + 1 }))
  })
  const unsubscribe = useWebPanels.subscribe(({ panels }) => {
    if (panels.some(({ panelId }) => panelId === id)) return
    changes.dispose()
    ignoreFiles()
    unsubscribe()
  })
}

/** Whether a web page may show this file. */
const isPartOf = (page: string, path: string) =>
  isWithin(parentOf(page), path) &&
  /\.(css|m?js|json|svg|png|jpe?g|gif|webp|avif|woff2?|ttf|mp[34]|webm)$/i.test(path)

function changePanel(id: string, change: (panel: WebviewPanelRecord) => Partial<WebviewPanelRecord>): void {
  useWebPanels.setState(({ panels }) => ({
    panels: panels.map((panel) => (panel.panelId === id ? { ...panel, ...change(panel) } : panel)),
  }))
}
