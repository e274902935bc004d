import { onFilesChanged } from '../../folder/fileChanges'
import { isInsideAny, pathIn } from '../../../../fileTypes/paths'
import { folderPath, useFolder } from '../../folder/useFolder'
import { followFile } from '../saveTab'
import { tabAt, useTabs } from '../useTabs'

/** Updates open tabs when their files change on disk. */
export function watchOpenFiles(): void {
  onFilesChanged((names) => {
    const folder = folderPath()
    if (!folder) return
    const changed = new Set([...names].map((name) => (name ? pathIn(folder, name) : folder)))
    for (const { id, path } of useTabs.getState().tabs)
      if (path && (changed.has(path) || isInsideAny(changed, path))) void rereadOnChange(id)
  })
  hostApi.workspace.onFollowedChanged((changed) => {
    const tab = tabAt(changed)
    if (tab) void rereadOnChange(tab.id)
  })
  useTabs.subscribe(({ tabs }, before) => {
    if (tabs !== before.tabs) updateWatched()
  })
  useFolder.subscribe(({ folder }, before) => {
    if (folder?.path === before.folder?.path) return
    for (const path of watched) void hostApi.workspace.unfollowFile(path)
    watched.clear()
    updateWatched()
  })
}

/** Open files that the main process watches one by one, if the open folder's watcher doesn't cover them. */
const watched = new Set<string>()

function updateWatched(): void {
  const open = new Set(useTabs.getState().tabs.flatMap(({ path }) => path ?? []))
  for (const path of watched) {
    if (open.has(path)) continue
    watched.delete(path)
    void hostApi.workspace.unfollowFile(path)
  }
  for (const path of open) {
    if (watched.has(path)) continue
    watched.add(path)
    void hostApi.workspace.followFile(path, folderPath())
  }
}

/** Tabs whose files have changed since the last read, and tabs that are being read. */
const stale = new Set<string>()
const reading = new Set<string>()

/** Reads a tab's file again. Changes that arrive meanwhile lead to one further read. */
async function rereadOnChange(id: string): Promise<void> {
  stale.add(id)
  if (reading.has(id)) return
  reading.add(id)
  while (stale.delete(id)) await followFile(id)
  reading.delete(id)
}
