import { rmSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { PluginRecord } from '../../shared/hostApi/plugin'
import { isFile } from '../base/files/fileEntry'
import type { PluginApi } from './createPluginApi'
import { loadActivate } from './loadActivate'

/** Lies beside a plugin's code while that begins to run. */
const noteIn = (folder: string) => join(folder, '.starting')

/** The program froze or ended when it last ran this plugin's code: started unasked, it might never open again. */
export const hasBrokenProgram = (folder: string): boolean => isFile(noteIn(folder))

/** Answers what the plugin's `activate` does. */
export async function beginCode(plugin: PluginRecord, api: PluginApi): Promise<unknown> {
  const note = noteIn(plugin.path)
  await writeFile(note, '').catch(() => {}) // what came with the program may be read-only
  let begun: unknown
  try {
    const activate = await loadActivate(plugin)
    begun = activate?.(api)
  } finally {
    rmSync(note, { force: true })
  }
  return begun
}
