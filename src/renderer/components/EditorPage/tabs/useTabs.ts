import { create } from 'zustand'

/** An open file or another tab of the editor. `models.ts` has its text. */
export interface EditorTab {
  id: string
  name: string
  /** Undefined for an untitled text. */
  path?: string
  /** Monaco's id of the language. */
  language: string
  /** The file's encoding, such as "GBK"; undefined for UTF-8. */
  encoding?: string
  isModified: boolean
  /** The file has been changed on disk, and the changes conflict with those in the tab. */
  isOutdated?: boolean
  /** The file has been deleted or moved. */
  isGone?: boolean
  /** Why the text can't be edited, as a message for the user. */
  readOnly?: string
  /** "binary" shows a notice instead of the file; "extension" shows the details of an extension. */
  kind: 'text' | 'image' | 'binary' | 'extension'
  dataUrl?: string
  notice?: string
}

export type SplitMode = 'none' | 'vertical' | 'horizontal'

interface Tabs {
  /** From left to right. */
  tabs: EditorTab[]
  activeTabId: string | null
  splitMode: SplitMode
}

export const useTabs = create<Tabs>()(() => ({ tabs: [], activeTabId: null, splitMode: 'none' }))

export const tabById = (id: string | null) => useTabs.getState().tabs.find((tab) => tab.id === id)
export const tabAt = (path: string) => useTabs.getState().tabs.find((tab) => tab.path === path)
export const activeTab = () => tabById(useTabs.getState().activeTabId)
export const useActiveTab = () =>
  useTabs(({ tabs, activeTabId }) => tabs.find(({ id }) => id === activeTabId))

/** Adds a tab at the end and activates it. */
export function addTab(tab: EditorTab): void {
  useTabs.setState(({ tabs }) => ({ tabs: [...tabs, tab], activeTabId: tab.id }))
}

export function changeTab(id: string, change: Partial<EditorTab>): void {
  const tab = tabById(id)
  if (!tab || Object.entries(change).every(([name, value]) => tab[name as keyof EditorTab] === value)) return
  useTabs.setState(({ tabs }) => ({ tabs: tabs.map((tab) => (tab.id === id ? { ...tab, ...change } : tab)) }))
}

/** Closes tabs. If the active one is among them, the next one is activated, or the last. */
export function removeTabs(ids: string[]): void {
  useTabs.setState(({ tabs, activeTabId }) => {
    const left = tabs.filter(({ id }) => !ids.includes(id))
    if (!activeTabId || !ids.includes(activeTabId)) return { tabs: left }
    const at = tabs.findIndex(({ id }) => id === activeTabId)
    const next = tabs.slice(at).find((tab) => left.includes(tab)) ?? left.at(-1)
    return { tabs: left, activeTabId: next?.id ?? null }
  })
}
