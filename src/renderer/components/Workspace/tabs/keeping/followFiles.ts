import { onFilesChanged } from '../../folder/changes'
import { isWithin, liesInOneOf, pathIn } from '../../../../fileTypes/paths'
import { folderPath } from '../../folder/useFolder'
import { rereadTab } from '../rereadTab'
import { activeTab, useTabs } from '../useTabs'

/** Open tabs show what their files hold, whoever changes them. */
export function followFiles(): void {
  onFilesChanged((names) => {
    const folder = folderPath()
    if (!folder) return
    const changed = new Set([...names].map((name) => (name ? pathIn(folder, name) : folder)))
    for (const { id, path } of useTabs.getState().tabs)
      if (path && (changed.has(path) || liesInOneOf(changed, path))) void readAnew(id)
  })
  useTabs.subscribe(({ activeTabId }, { activeTabId: left }) => {
    if (activeTabId !== left) lookAtUnwatched()
  })
  window.addEventListener('focus', lookAtUnwatched)
}

/** Tabs whose files have changed since they were read last, and those that are being read. */
const stale = new Set<string>()
const reading = new Set<string>()

/** Changes that come while a file is being read are read together. */
async function readAnew(id: string): Promise<void> {
  stale.add(id)
  if (reading.has(id)) return
  reading.add(id)
  while (stale.delete(id)) await rereadTab(id)
  reading.delete(id)
}

/** Nobody tells of files outside of the open folder. */
export function lookAtUnwatched(): void {
  const { id, path } = activeTab() ?? {}
  const folder = folderPath()
  if (id && path && !(folder && isWithin(folder, path))) void readAnew(id)
}
