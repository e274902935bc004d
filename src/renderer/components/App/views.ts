import type { ComponentType } from 'react'
import type { IconName } from '../../theme/icons'
import { ChatWindow } from '../ChatWindow/ChatWindow'
import type { ViewProps } from './viewProps'

interface View {
  label: string
  icon: IconName
  Page: ComponentType<ViewProps>
  /** Keeps its state while another view is shown. */
  staysMounted?: boolean
}

/** A line for each view. All but the chat are loaded when they are first shown: `Page: lazy(() => import(…))`. */
const VIEWS = {
  chat: { label: '对话', icon: 'MessageSquare', Page: ChatWindow, staysMounted: true },
} satisfies Record<string, View>

export type ViewId = keyof typeof VIEWS
export const viewEntries = Object.entries(VIEWS) as [ViewId, View][]
