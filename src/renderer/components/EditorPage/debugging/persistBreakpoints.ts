/*
 * Keeps one setting per folder with its breakpoints. Opening a folder loads them into useDebug,
 * and later changes of the list are written back.
 */
import { isRecord, parseList } from '../../../../shared/record'
import type { Unsubscribe } from '../../../../shared/result'
import { getSetting, hydrateSettings, setSetting } from '../../../storage/settingsDb'
import { folderPath, useFolder } from '../folder/useFolder'
import { useDebug, type EditorBreakpoint } from './useDebug'

const settingOf = (folder: string) => `editor.breakpoints:${folder}`

/** Saves the breakpoints of each folder, and loads them when the folder is opened. */
export function persistBreakpoints(): Unsubscribe {
  // The folder whose breakpoints are in the store. While undefined, nothing is saved.
  let shown: string | undefined
  const loadBreakpoints = async () => {
    const folder = folderPath()
    if (folder === shown) return
    shown = undefined // prevents saving before the stored breakpoints have been loaded
    await hydrateSettings()
    // The folder may have changed during the wait; the call for the newer folder then does the
    // loading.
    if (folder !== folderPath()) return
    useDebug.setState({ breakpoints: folder ? read(folder) : [] })
    // Set only after setState, so that the subscriber below doesn't treat the loaded list as a
    // change to save.
    shown = folder
  }
  const unsubscribes = [
    useFolder.subscribe(() => void loadBreakpoints()),
    useDebug.subscribe(({ breakpoints }, before) => {
      if (!shown || breakpoints === before.breakpoints) return
      // isBound is left out, as it describes only a running program. Comparing with '[]' avoids
      // creating a setting for a folder that never had breakpoints.
      const text = JSON.stringify(breakpoints.map(({ filePath, line }) => ({ filePath, line })))
      if (text !== (getSetting(settingOf(shown)) ?? '[]')) setSetting(settingOf(shown), text)
    }),
  ]
  void loadBreakpoints()
  return () => unsubscribes.forEach((unsubscribe) => unsubscribe())
}

function read(folder: string): EditorBreakpoint[] {
  return parseList(getSetting(settingOf(folder))).filter(
    (point): point is EditorBreakpoint =>
      isRecord(point) && typeof point.filePath === 'string' && Number.isInteger(point.line),
  )
}
