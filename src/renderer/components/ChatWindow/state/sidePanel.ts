import { create } from 'zustand'

type SideTab = 'artifacts' | 'files' | 'changes' | 'preview'
type FileTab = Extract<SideTab, 'artifacts' | 'files'>

export interface ShownFile {
  path: string
  name: string
  /** The last known preview of a Word document. */
  html?: string
  /** The size of the file to which the preview belongs. */
  size?: number
}

interface SidePanel {
  isOpen: boolean
  tab: SideTab
  /** The opened files, which are shown in place of the tab's list. */
  shown: Partial<Record<FileTab, ShownFile>>
  /** The preview's address: a URL, or the path of a local web page. */
  address: string
  /** Increases with every request to open an address, so that the same address can be opened again. */
  visits: number
}

/** The state of the panel beside the conversation. */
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

/** Clears the preview in a new conversation. */
export const clearPreview = (): void => setState({ address: '' })

/** The preview's last address in each conversation. */
const lastAddresses = new Map<string, string>()

/** Switches the panel to another conversation, and restores that conversation's preview. */
export function switchConversation(from: string, to: string): void {
  const { address } = useSidePanel.getState()
  if (from) lastAddresses.set(from, address)
  setState({ shown: {}, address: lastAddresses.get(to) ?? '' })
}

export const previewPage = (address: string): void =>
  setState(({ visits }) => ({ isOpen: true, tab: 'preview', address, visits: visits + 1 }))

/** Called when the previewed page has navigated. */
export const setPreviewAddress = (address: string): void => setState({ address })
