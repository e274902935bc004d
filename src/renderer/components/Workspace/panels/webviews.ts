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

export interface WebPreview {
  tabId: string
  title: string
  /** The whole document, as it is being written. */
  html: string
  /** Of an empty page that takes the document: what it names relative to itself is found from there. */
  address: string
  /** Counts what has changed beside it, such as its style sheet. */
  version: number
}

interface WebPreviews {
  previews: WebPreview[]
  /** The tab whose preview is shown; null while there is none. */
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
  if (left.length === 0) showBottomTab('terminal')
}

/** Shows the web page that is being written, and follows the typing. */
export async function previewPage(): Promise<void> {
  const tab = activeTab()
  const model = tab && modelOf(tab.id)
  if (!tab || !model || tab.language !== 'html') return showToast('⚠️ 当前没有打开的网页')
  const { id, name, path } = tab
  const isShown = () => useWebPreviews.getState().previews.some(({ tabId }) => tabId === id)
  showBottomTab('webview')
  if (isShown()) return useWebPreviews.setState({ selectedId: id })
  // A text without a file finds what lies in the open folder.
  const folder = folderPath()
  const address = await hostApi.desktop.previewAddressOf(path ?? pathIn(folder ?? '', name), folder)
  useWebPreviews.setState(({ previews }) => ({
    previews: [...previews, { tabId: id, title: name, html: textOf(id), address, version: 0 }],
    selectedId: id,
  }))
  let timer: ReturnType<typeof setTimeout> | undefined
  const changes = model.onDidChangeContent(() => {
    clearTimeout(timer)
    timer = setTimeout(
      () => !model.isDisposed() && changePreview(id, () => ({ html: model.getValue() })),
      PAUSE_MS,
    )
  })
  const ignoreFiles = onFilesChanged((names) => {
    if ([...names].some((name) => path && isPartOf(path, pathIn(folderPath() ?? '', name))))
      changePreview(id, ({ version }) => ({ version: version + 1 }))
  })
  const unsubscribe = useWebPreviews.subscribe(() => {
    if (isShown()) return
    changes.dispose()
    ignoreFiles()
    unsubscribe()
  })
}

/** Whether a web page may show this file. */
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
