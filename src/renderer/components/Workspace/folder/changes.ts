import { useEffect } from 'react'
import type { Unsubscribe } from '../../../../shared/result'
import { useFolder } from './useFolder'

const BURST_MS = 300

/** `cameOrWent`: those of the paths that were made, removed or renamed, rather than written to. */
type Listener = (paths: Set<string>, cameOrWent: Set<string>) => void

const listeners = new Set<Listener>()
let changed = new Set<string>()
let cameOrWent = new Set<string>()
let timer: ReturnType<typeof setTimeout> | undefined

/** Told what has changed in the open folder, whoever did it: relative paths, once for a burst of changes. */
export function onFilesChanged(listener: Listener): Unsubscribe {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Watches the open folder, whichever it is, for as long as the component is shown. */
export function useFolderWatch(): void {
  const path = useFolder(({ folder }) => folder?.path)
  useEffect(() => {
    if (!path) return
    const stopListening = hostApi.workspace.onFileChanged((...changes) => {
      for (const { workspacePath, event, filename } of changes) {
        if (workspacePath !== path) continue
        changed.add(filename)
        if (event === 'rename') cameOrWent.add(filename)
      }
      if (changed.size > 0) timer ??= setTimeout(tell, BURST_MS)
    })
    void hostApi.workspace.watch(path)
    return () => {
      stopListening()
      forget()
      void hostApi.workspace.unwatch(path)
    }
  }, [path])
}

function tell(): void {
  const told = [changed, cameOrWent] as const
  forget()
  for (const listener of listeners) listener(...told)
}

function forget(): void {
  clearTimeout(timer)
  timer = undefined
  changed = new Set()
  cameOrWent = new Set()
}
