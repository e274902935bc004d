import { create } from 'zustand'
import { showToast } from '../../controls/overlays/Toast'
import { onFilesChanged } from '../folder/fileChanges'
import { isWithin, parentOf, pathIn } from '../../../fileTypes/paths'
import { folderPath } from '../folder/useFolder'
import { showBottomTab, useLayout } from '../layout/useLayout'
import { modelOf, textOf } from '../tabs/models'
import { activeTab, tabById, useTabs } from '../tabs/useTabs'

/** The preview is updated after a pause of this length in typing. */
const PAUSE_MS = 500

export interface WebPreview {
  tabId: string
  title: string
  /** The whole document, including unsaved changes. */
  html: string
  /**
   * The address of the empty page that receives the document.
   * Relative links in the document start from there.
   */
  address: string
  /** Incremented when a file that the page may use has changed, such as a style sheet. */
  version: number
}

interface WebPreviews {
  previews: WebPreview[]
  /** The tab whose preview is shown; null if there is none. */
  selectedId: string | null
}

export const useWebPreviews = create<WebPreviews>()(() => ({ previews: [], selectedId: null }))

export function closePreview(id: string): void {
  const { previews, selectedId } = useWebPreviews.getState()
  const left = previews.filter(({ tabId }) => tabId !== id)
  useWebPreviews.setState({
    previews: left,
    selectedId: selectedId === id ? (left[0]?.tabId ?? null) : selectedId,
  })
  if (left.length === 0 && useLayout.getState().bottomTab === 'webview')
    useLayout.setState({ bottomTab: 'terminal' })
}

/** Shows a live preview of the web page in the active tab. It is closed with the tab. */
export async function previewPage(): Promise<void> {
  const tab = activeTab()
  const model = tab && modelOf(tab.id)
  if (!tab || !model || tab.language !== 'html') return showToast('⚠️ 当前没有打开的网页')
  const { id, name, path } = tab
  const isShown = () => useWebPreviews.getState().previews.some(({ tabId }) => tabId === id)
  showBottomTab('webview')
  if (isShown()) return useWebPreviews.setState({ selectedId: id })
  // An untitled page is treated as if it were in the open folder.
  const folder = folderPath()
  const address = await hostApi.desktop.previewAddressOf(path ?? pathIn(folder ?? '', name), folder)
  if (isShown()) return // the command was given twice
  useWebPreviews.setState(({ previews }) => ({
    previews: [...previews, { tabId: id, title: name, html: textOf(id), address, version: 0 }],
    selectedId: id,
  }))
  let timer: ReturnType<typeof setTimeout> | undefined
  const changes = model.onDidChangeContent(() => {
    clearTimeout(timer)
    timer = setTimeout(() => changePreview(id, () => ({ html: model.getValue() })), PAUSE_MS)
  })
  const ignoreFiles = onFilesChanged((names) => {
    if ([...names].some((name) => path && isPartOf(path, pathIn(folderPath() ?? '', name))))
      changePreview(id, ({ version }) => ({ version: version + 1 }))
  })
  const ignoreTabs = useTabs.subscribe(() => {
    if (!tabById(id)) closePreview(id)
  })
  const unsubscribe = useWebPreviews.subscribe(() => {
    if (isShown()) return
    clearTimeout(timer)
    changes.dispose()
    ignoreFiles()
    ignoreTabs()
    unsubscribe()
  })
}

/** Returns whether a web page may use this file. */
const isPartOf = (page: string, path: string) =>
  isWithin(parentOf(page), path) &&
  /\.(css|m?js|json|svg|png|jpe?g|gif|webp|avif|woff2?|ttf|mp[34]|webm)$/i.test(path)

function changePreview(id: string, change: (preview: WebPreview) => Partial<WebPreview>): void {
  useWebPreviews.setState(({ previews }) => ({
    previews: previews.map((preview) =>
      preview.tabId === id ? { ...preview, ...change(preview) } : preview,
    ),
  }))
}
