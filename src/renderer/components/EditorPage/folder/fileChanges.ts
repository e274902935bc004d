import { useEffect } from 'react'
import type { FileChange } from '../../../../shared/hostApi/workspace'
import type { Unsubscribe } from '../../../../shared/result'
import { pathExists } from '../../controls/files/pathExists'
import { useFolder } from './useFolder'

const BURST_MS = 300
const RETRY_MS = 2000

/** `createdOrRemoved`: those of the paths that were created, removed or renamed, not only written to. */
type Listener = (paths: Set<string>, createdOrRemoved: Set<string>) => void

const listeners = new Set<Listener>()
let changed = new Set<string>()
let createdOrRemoved = new Set<string>()
let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Calls the listener with the relative paths that have changed in the open folder, once per burst of changes.
 * An empty path stands for the folder itself, which was missing and exists again.
 */
export function onFilesChanged(listener: Listener): Unsubscribe {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Watches the open folder while the component is mounted. */
export function useFolderWatch(): void {
  const path = useFolder(({ folder }) => folder?.path)
  useEffect(() => {
    if (!path) return
    const stopListening = hostApi.workspace.onFileChanged((...changes) =>
      addChanges(changes.filter(({ workspacePath }) => workspacePath === path)),
    )
    let again: ReturnType<typeof setTimeout> | undefined
    let isStopped = false
    const watch = async (wasGone = false) => {
      clearTimeout(again)
      const isWatched = await hostApi.workspace.watch(path)
      const isGone = !isWatched && (await pathExists(path)) === false
      if (isStopped) return
      if (isWatched && wasGone) addChanges([{ event: 'rename', filename: '' }])
      if (isGone) again = setTimeout(() => void watch(true), RETRY_MS)
    }
    void watch()
    const unsubscribe = onFilesChanged(() => void watch()) // the folder itself may have been removed
    return () => {
      isStopped = true
      clearTimeout(again)
      unsubscribe()
      stopListening()
      clearChanges()
      void hostApi.workspace.unwatch(path)
    }
  }, [path])
}

function addChanges(changes: Pick<FileChange, 'event' | 'filename'>[]): void {
  for (const { event, filename } of changes) {
    changed.add(filename)
    if (event === 'rename') createdOrRemoved.add(filename)
  }
  if (changed.size > 0) timer ??= setTimeout(notifyListeners, BURST_MS)
}

function notifyListeners(): void {
  const changes = [changed, createdOrRemoved] as const
  clearChanges()
  for (const listener of listeners) listener(...changes)
}

function clearChanges(): void {
  clearTimeout(timer)
  timer = undefined
  changed = new Set()
  createdOrRemoved = new Set()
}
