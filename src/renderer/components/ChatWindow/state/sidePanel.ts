import { create } from 'zustand'

type SideTab = 'artifacts' | 'files' | 'changes' | 'preview'
type FileTab = Extract<SideTab, 'artifacts' | 'files'>

export interface ShownFile {
  path: string
  name: string
  /** How a Word document looks, as far as that is known. */
  html?: string
  /** Of the file when it looked so. */
  size?: number
}

interface SidePanel {
  isOpen: boolean
  tab: SideTab
  /** What is read, in place of the tab's list. */
  shown: Partial<Record<FileTab, ShownFile>>
  /** What the preview shows: an address, or the path of a web page. */
  address: string
  /** Counts how often one was asked for, be it the same. */
  visits: number
}

/** What stands beside the conversation. */
export const useSidePanel = create<SidePanel>()(() => ({
  isOpen: false,
  tab: 'files',
  shown: {},
  address: '',
  visits: 0,
}))
const { setState } = useSidePanel

export const toggleSidePanel = (): void => setState(({ isOpen }) => ({ isOpen: !isOpen }))
export const closeSidePanel = (): void => setState({ isOpen: false })
export const chooseSideTab = (tab: SideTab): void => setState({ tab })

export const readFile = (tab: FileTab, file: ShownFile): void =>
  setState(({ shown }) => ({ isOpen: true, tab, shown: { ...shown, [tab]: file } }))

export const backToList = (tab: FileTab): void =>
  setState(({ shown }) => ({ shown: { ...shown, [tab]: undefined } }))

/** A conversation that begins anew has no page yet. */
export const leavePage = (): void => setState({ address: '' })

/** What the preview showed in each conversation when another one came in front. */
const lastAddresses = new Map<string, string>()

/** Another conversation has other files and pages. Its own page comes back with it. */
export function followConversation(from: string, to: string): void {
  const { address } = useSidePanel.getState()
  if (from) lastAddresses.set(from, address)
  setState({ shown: {}, address: lastAddresses.get(to) ?? '' })
}

export const previewPage = (address: string): void =>
  setState(({ visits }) => ({ isOpen: true, tab: 'preview', address, visits: visits + 1 }))

/** The preview has gone on by itself. */
export const followPreview = (address: string): void => setState({ address })
