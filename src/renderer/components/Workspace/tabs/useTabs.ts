import { create } from 'zustand'

/** An open file, or what else stands in the editor. Its text is its model's (`models.ts`). */
export interface EditorTab {
  id: string
  name: string
  /** Missing until an untitled text is saved. */
  path?: string
  /** The editor's name for the language. */
  language: string
  /** How the file writes its text, such as "GBK"; UTF-8 while there is none. */
  encoding?: string
  isModified: boolean
  /** The file holds another text than the one that was changed here. */
  isOutdated?: boolean
  /** The file was deleted or moved away. */
  isGone?: boolean
  /** Why it can't be changed, in a sentence. */
  readOnly?: string
  /** An image is shown; so is what there is to know of an extension. Of anything else that isn't text a notice is. */
  kind: 'text' | 'image' | 'binary' | 'extension'
  dataUrl?: string
  notice?: string
}

export type SplitMode = 'none' | 'vertical' | 'horizontal'

interface Tabs {
  /** In the order in which they stand. */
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

/** At the end of the list, and in front. */
export function addTab(tab: EditorTab): void {
  useTabs.setState(({ tabs }) => ({ tabs: [...tabs, tab], activeTabId: tab.id }))
}

export function changeTab(id: string, change: Partial<EditorTab>): void {
  const tab = tabById(id)
  if (!tab || Object.entries(change).every(([name, value]) => tab[name as keyof EditorTab] === value)) return
  useTabs.setState(({ tabs }) => ({ tabs: tabs.map((tab) => (tab.id === id ? { ...tab, ...change } : tab)) }))
}

/** In place of the active tab comes the one that then stands where it stood, or the last. */
export function removeTabs(ids: string[]): void {
  useTabs.setState(({ tabs, activeTabId }) => {
    const left = tabs.filter(({ id }) => !ids.includes(id))
    if (!activeTabId || !ids.includes(activeTabId)) return { tabs: left }
    const at = tabs.findIndex(({ id }) => id === activeTabId)
    const next = tabs.slice(at).find((tab) => left.includes(tab)) ?? left.at(-1)
    return { tabs: left, activeTabId: next?.id ?? null }
  })
}
