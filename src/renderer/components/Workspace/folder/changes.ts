import type { Unsubscribe } from '../../../../shared/result'
import { folderPath, useFolder } from './useFolder'

const BURST_MS = 300

type Listener = (paths: Set<string>) => void

const listeners = new Set<Listener>()
let changed = new Set<string>()
let timer: ReturnType<typeof setTimeout> | undefined

/** Told what has changed in the open folder, whoever did it: relative paths, once for a burst of changes. */
export function onFilesChanged(listener: Listener): Unsubscribe {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Watches the open folder for as long as the page lives. */
export function watchFolder(): void {
  hostApi.workspace.onFileChanged(({ workspacePath, filename }) => {
    if (workspacePath !== folderPath() || /(^|[\\/])\.git[\\/].*\.lock$/.test(filename)) return
    changed.add(filename)
    timer ??= setTimeout(tell, BURST_MS)
  })
  useFolder.subscribe(({ folder }, { folder: before }) => {
    if (folder?.path === before?.path) return
    if (before) void hostApi.workspace.unwatch(before.path)
    if (folder) void hostApi.workspace.watch(folder.path)
  })
}

function tell(): void {
  const paths = changed
  changed = new Set()
  timer = undefined
  for (const listener of listeners) listener(paths)
}
