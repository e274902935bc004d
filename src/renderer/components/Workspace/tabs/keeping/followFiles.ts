import { onFilesChanged } from '../../folder/changes'
import { liesInOneOf, pathIn } from '../../../../fileTypes/paths'
import { folderPath, useFolder } from '../../folder/useFolder'
import { rereadTab } from '../rereadTab'
import { tabAt, useTabs } from '../useTabs'

/** Updates open tabs when their files change on disk. */
export function followFiles(): void {
  onFilesChanged((names) => {
    const folder = folderPath()
    if (!folder) return
    const changed = new Set([...names].map((name) => (name ? pathIn(folder, name) : folder)))
    for (const { id, path } of useTabs.getState().tabs)
      if (path && (changed.has(path) || liesInOneOf(changed, path))) void readAnew(id)
  })
  hostApi.workspace.onFollowedChanged((changed) => {
    const tab = tabAt(changed)
    if (tab) void readAnew(tab.id)
  })
  useTabs.subscribe(({ tabs }, before) => {
    if (tabs !== before.tabs) followEach()
  })
  useFolder.subscribe(({ folder }, before) => {
    if (folder?.path === before.folder?.path) return
    for (const path of followed) void hostApi.workspace.unfollowFile(path)
    followed.clear()
    followEach()
  })
}

/** Open files that the main process watches one by one, if the open folder's watcher doesn't cover them. */
const followed = new Set<string>()

function followEach(): void {
  const open = new Set(useTabs.getState().tabs.flatMap(({ path }) => path ?? []))
  for (const path of followed) {
    if (open.has(path)) continue
    followed.delete(path)
    void hostApi.workspace.unfollowFile(path)
  }
  for (const path of open) {
    if (followed.has(path)) continue
    followed.add(path)
    void hostApi.workspace.followFile(path, folderPath())
  }
}

/** Tabs whose files have changed since the last read, and tabs that are being read. */
const stale = new Set<string>()
const reading = new Set<string>()

/** Reads a tab's file again. Changes that arrive meanwhile lead to one further read. */
async function readAnew(id: string): Promise<void> {
  stale.add(id)
  if (reading.has(id)) return
  reading.add(id)
  while (stale.delete(id)) await rereadTab(id)
  reading.delete(id)
}
