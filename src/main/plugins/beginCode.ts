import { existsSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { PluginRecord } from '../../shared/hostApi/plugin'
import { isFile } from '../base/files/fileEntry'
import type { PluginApi } from './createPluginApi'
import { loadActivate } from './loadActivate'

/** Lies beside a plugin's code while that begins to run. */
const noteIn = (folder: string) => join(folder, '.starting')

/** The program froze or ended when it last ran this plugin's code: started unasked, it might never open again. */
export const hasBrokenProgram = (folder: string): boolean => isFile(noteIn(folder))

/** Folders of plugins whose code has run, as they stand in a stack. */
const begunFolders = new Map<string, string>()

/** Later, too, a plugin can end the program: the stack tells which. */
function noteWhoEnds(): void {
  Error.stackTraceLimit = 100
  const stack = new Error().stack ?? ''
  for (const [address, folder] of begunFolders)
    if (stack.includes(address) && existsSync(folder)) writeFileSync(noteIn(folder), '')
}

/** Answers what the plugin's `activate` does. */
export async function beginCode(plugin: PluginRecord, api: PluginApi): Promise<unknown> {
  if (begunFolders.size === 0) process.on('exit', noteWhoEnds)
  const place = realpathSync(plugin.path)
  for (const address of [`${pathToFileURL(place).href}/`, place + sep]) begunFolders.set(address, plugin.path)
  const note = noteIn(plugin.path)
  await writeFile(note, '').catch(() => {}) // what came with the program may be read-only
  try {
    const activate = await loadActivate(plugin)
    return activate?.(api)
  } finally {
    rmSync(note, { force: true })
  }
}
