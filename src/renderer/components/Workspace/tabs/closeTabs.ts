/*
 * Closes one tab or several. Each exported function only picks the ids; closeTabs then asks about
 * unsaved changes, removes the tabs and disposes of their models.
 */
import { askToChoose } from '../../controls/overlays/ask'
import { disposeModel } from './models'
import { removeTabs, tabById, useTabs } from './useTabs'

export const requestCloseTab = (id: string): Promise<void> => closeTabs([id])

export const closeOtherTabs = (id: string): Promise<void> =>
  closeTabs(tabIds().filter((other) => other !== id))

/**
 * With tabs a, b, c and the id of b, the slice starts at 2 and leaves c.
 */
export const closeTabsToRight = (id: string): Promise<void> =>
  closeTabs(tabIds().slice(tabIds().indexOf(id) + 1))

export const closeAllTabs = (): Promise<void> => closeTabs(tabIds())

const tabIds = () => useTabs.getState().tabs.map(({ id }) => id)

/** Asks once when words would be lost. */
async function closeTabs(ids: string[]): Promise<void> {
  const names = ids.map(tabById).flatMap((tab) => (tab?.isModified ? [tab.name] : []))
  const mayClose =
    names.length === 0 ||
    (await askToChoose({
      title: `「${names.join('、')}」有未保存的改动`,
      choices: [{ label: '不保存', answer: true, isDanger: true }],
    }))
  // One answer counts for the whole group: without consent the unmodified tabs stay open as well.
  if (!mayClose) return
  removeTabs(ids)
  ids.forEach(disposeModel)
}
