import { askToSave } from '../../controls/overlays/askToSave'
import { openPathInTab } from './openFile'
import { saveSilently, saveTab, whileAsking } from './saveTab'
import { removeTabs, tabAt, tabById, useTabs, type EditorTab } from './useTabs'

export const requestCloseTab = (id: string): Promise<boolean> => closeTabs([id])

export async function closeOtherTabs(id: string): Promise<void> {
  if (await closeTabs(openIds().filter((other) => other !== id))) useTabs.setState({ activeTabId: id })
}

export async function closeTabsToRight(id: string): Promise<void> {
  const ids = openIds()
  if (!ids.includes(id)) return
  const isActiveLeaving = ids.indexOf(useTabs.getState().activeTabId ?? id) > ids.indexOf(id)
  const areClosed = await closeTabs(ids.slice(ids.indexOf(id) + 1))
  if (areClosed && isActiveLeaving) useTabs.setState({ activeTabId: id })
}

/** Closes all tabs, after saving those that have a file. */
export async function closeAllTabs(): Promise<void> {
  await saveSilently()
  await closeTabs(openIds())
}

const openIds = () => useTabs.getState().tabs.map(({ id }) => id)

/** The paths of closed tabs, the latest last. */
let closedPaths: string[] = []
const MAX_REMEMBERED = 50

function close(ids: string[]): void {
  closedPaths.push(...ids.flatMap((id) => tabById(id)?.path ?? []))
  closedPaths = closedPaths.slice(-MAX_REMEMBERED)
  removeTabs(ids)
}

/** Opens the last closed file that isn't open. */
export async function reopenClosedFile(): Promise<void> {
  let path = closedPaths.pop()
  while (path && tabAt(path)) path = closedPaths.pop()
  if (path) await openPathInTab(path)
}

/**
 * Closes tabs, and asks first if unsaved text would be lost. If saving fails, the tab stays open. Returns
 * whether all were closed.
 */
async function closeTabs(ids: string[]): Promise<boolean> {
  const modified = ids.map(tabById).filter((tab) => tab?.isModified) as EditorTab[]
  const choice =
    modified.length > 0
      ? await whileAsking(
          modified.map(({ id }) => id),
          () => askToSave(modified.map(({ name }) => name)),
        )
      : 'drop'
  if (!choice) return false
  if (choice === 'drop') {
    close(ids)
    return true
  }
  close(ids.filter((id) => !modified.some((tab) => tab.id === id)))
  for (const { id } of modified) {
    // The user may have typed while the tab was being saved.
    const isSafe = (await saveTab(id)) && !tabById(id)?.isModified
    if (!isSafe) return false
    close([id])
  }
  return true
}
