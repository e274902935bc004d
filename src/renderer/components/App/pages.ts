import type { ComponentType } from 'react'
import type { ViewId, ViewProps } from '../../views'
import { ChatWindow } from '../ChatWindow/ChatWindow'

interface ViewPage {
  Page: ComponentType<ViewProps>
  /** Keeps its state while another view is shown. */
  staysMounted?: boolean
}

/** All but the chat are a `lazyPart`. */
const PAGES: Record<ViewId, ViewPage> = {
  chat: { Page: ChatWindow, staysMounted: true },
}

export const pageEntries = Object.entries(PAGES) as [ViewId, ViewPage][]
