/*
 * Streams a page from the host's preview browser into an image, with PreviewInput on top to send
 * input back. Mounting opens the address in the side panel store and subscribes to state, frames
 * and size changes; unmounting ends these subscriptions before closing the browser. Later visits
 * arrive as a changed `visits` value and navigate the same browser, while addresses that the page
 * reports are written back to the store. The result of the latest load decides between spinner,
 * picture and error.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PreviewSize } from '../../../../../shared/hostApi/preview'
import { failure, type OperationResult } from '../../../../../shared/result'
import { conversationById } from '../../../../stores/conversations/conversationStore'
import { Button } from '../../../controls/buttons/Button'
import { Spinner } from '../../../controls/Spinner'
import { setPreviewAddress, previewPage, useSidePanel } from '../../state/sidePanel'
import { onFilesChanged } from '../onFilesChanged'
import { isOnThisMachine, isServedHere } from './addressOf'
import { PreviewInput } from './PreviewInput'

interface PreviewPageProps {
  conversationId: string
  onHistory(history: { canGoBack: boolean; canGoForward: boolean }): void
}

/** Shows the pictures of a web page that runs in a separate browser. The stream ends when this component is removed. */
export function PreviewPage({ conversationId, onHistory }: PreviewPageProps) {
  const visits = useSidePanel(({ visits }) => visits)
  const picture = useRef<HTMLImageElement>(null)
  const [state, setState] = useState<{ problem?: string } | 'loading'>('loading')
  // Starts at the current value because mounting already opens that address; otherwise the first
  // run of the visit effect would load it twice.
  const lastVisit = useRef(visits)
  const lastLoading = useRef<Promise<OperationResult>>(undefined)

  const workFolder = () => conversationById(conversationId)?.workspacePath
  const load = async (loading: Promise<OperationResult>) => {
    lastLoading.current = loading
    const loaded = await loading.catch((error: unknown) => failure(error))
    // Only the latest load may set the state. If a second visit starts while the first is pending,
    // a late failure of the first is dropped.
    if (lastLoading.current === loading) setState(loaded.success ? {} : { problem: loaded.error })
  }
  // An effect event sees the current props without being a dependency, so a new onHistory function
  // doesn't close and reopen the browser.
  const begin = useEffectEvent((size: PreviewSize) => {
    void load(hostApi.previewBrowser.open(useSidePanel.getState().address, size, workFolder()))
    return hostApi.previewBrowser.onState(({ address, ...history }) => {
      if (address === 'about:blank') return
      // Must be compared before setPreviewAddress overwrites the stored address.
      const hasLeft = address !== useSidePanel.getState().address
      if (hasLeft) setState((state) => (state === 'loading' ? state : {})) // hides the error of the previous page
      setPreviewAddress(address)
      onHistory(history)
    })
  })
  useEffect(() => {
    const image = picture.current!
    const stopState = begin(sizeOf(image))
    const stopFrames = hostApi.previewBrowser.onFrame(({ image: data }) => {
      image.src = `data:image/jpeg;base64,${data}`
    })
    const stopSizes = followSize(image)
    return () => {
      stopState()
      stopFrames()
      stopSizes()
      void hostApi.previewBrowser.close()
    }
  }, [])

  const visit = useEffectEvent((visits: number) => {
    if (visits === lastVisit.current) return
    lastVisit.current = visits
    // Without a source the image stays empty until the next frame arrives.
    picture.current!.removeAttribute('src') // removes the picture of the previous page
    setState('loading')
    void load(hostApi.previewBrowser.navigate(useSidePanel.getState().address, workFolder()))
  })
  useEffect(() => visit(visits), [visits])
  useEffect(() => onFilesChanged(conversationId, reloadIfHere), [conversationId])

  const problem = state === 'loading' ? undefined : state.problem
  return (
    <div className="preview-page" data-hidden={state === 'loading' || problem !== undefined || undefined}>
      <img ref={picture} alt="" />
      <PreviewInput />
      {state === 'loading' && <Spinner />}
      {problem && (
        <p role="alert">
          {problem}
          <Button onClick={() => previewPage(useSidePanel.getState().address)}>重试</Button>
        </p>
      )}
    </div>
  )
}

/** Reloads a page from this machine after file changes, because not every development server does that. */
const reloadIfHere = () => {
  const { address } = useSidePanel.getState()
  if (isOnThisMachine(address) || isServedHere(address)) void hostApi.previewBrowser.reload()
}

const RESIZE_PAUSE_MS = 150

function followSize(element: HTMLElement): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  // A ResizeObserver reports once as soon as it starts observing, and that report needs no resize
  // call.
  let isFirst = true
  const sizes = new ResizeObserver(() => {
    // Restarts the pause on each report, so dragging a divider sends one resize, 150 ms after the
    // last movement.
    clearTimeout(timer)
    if (element.clientWidth === 0) return // another tab is shown
    if (!isFirst)
      timer = setTimeout(() => void hostApi.previewBrowser.resize(sizeOf(element)), RESIZE_PAUSE_MS)
    isFirst = false // the page was opened in this size
  })
  sizes.observe(element)
  return () => {
    clearTimeout(timer)
    sizes.disconnect()
  }
}

/**
 * Keeps both sides at least 1, even for an element without layout: 0 by 480 becomes 1 by 480.
 */
const sizeOf = ({ clientWidth, clientHeight }: HTMLElement): PreviewSize => ({
  width: Math.max(1, clientWidth),
  height: Math.max(1, clientHeight),
  scale: devicePixelRatio,
})
