import { existsSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { PluginRecord } from '../../shared/hostApi/plugin'
import { isFile } from '../base/files/fileEntry'
import type { PluginApi } from './createPluginApi'
import { loadActivate } from './loadActivate'

/** The path of a marker file that exists while a plugin's code is being loaded. */
const markerIn = (folder: string) => join(folder, '.starting')

/**
 * Whether the program froze or ended while it ran this plugin's code. Such a plugin isn't activated automatically,
 * because the program might never start again.
 */
export const hasCrashedProgram = (folder: string): boolean => isFile(markerIn(folder))

/** The folders of all plugins whose code was loaded, by their path or URL in a stack trace. */
const loadedFolders = new Map<string, string>()

/**
 * Creates the marker file of the plugin that ends the process. It is found in the stack trace, because a plugin can
 * do that at any time.
 */
function markCrashingPlugin(): void {
  Error.stackTraceLimit = 100
  const stack = new Error().stack ?? ''
  for (const [address, folder] of loadedFolders)
    if (stack.includes(address) && existsSync(folder)) writeFileSync(markerIn(folder), '')
}

/** Calls a plugin's `activate` function and returns its result. */
export async function activateCode(plugin: PluginRecord, api: PluginApi): Promise<unknown> {
  if (loadedFolders.size === 0) process.on('exit', markCrashingPlugin)
  const place = realpathSync(plugin.path)
  for (const address of [`${pathToFileURL(place).href}/`, place + sep])
    loadedFolders.set(address, plugin.path)
  const note = markerIn(plugin.path)
  await writeFile(note, '').catch(() => {}) // plugins that come with the program can be in a read-only folder
  try {
    const activate = await loadActivate(plugin)
    return activate?.(api)
  } finally {
    rmSync(note, { force: true })
  }
}
