import { createRequire } from 'node:module'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { PluginRecord } from '../../shared/hostApi/plugin'
import { isRecord } from '../../shared/record'
import { messageOf } from '../../shared/result'
import { isSubPath } from '../base/files/paths'
import type { PluginApi } from './createPluginApi'

type Activate = (api: PluginApi) => unknown

/** The number of failed imports of each file. Node caches failures by URL, so the next attempt needs another URL. */
const failures = new Map<string, number>()

/**
 * Loads a plugin's code and returns its `activate` function. Returns undefined if the plugin has no code. Throws if
 * the code can't be loaded.
 */
export async function loadActivate({ manifest, path }: PluginRecord): Promise<Activate | undefined> {
  const main = manifest.main || manifest.browser
  if (typeof main !== 'string') return undefined
  const file = findProgram(path, main)
  const address = pathToFileURL(file)
  const tries = failures.get(file)
  if (tries) address.search = `try=${tries}`
  try {
    const module = (await import(/* @vite-ignore */ address.href)) as Record<string, unknown>
    const { default: exported } = module
    const inner = isRecord(exported) ? exported.default : undefined // of a module that was compiled to CommonJS
    return activateOf(module) ?? activateOf(exported) ?? activateOf(inner)
  } catch (error) {
    failures.set(file, (tries ?? 0) + 1)
    const [reason] = messageOf(error).split('\n') // the other lines list the importing files
    throw new Error(`它的代码无法加载：${reason}`, { cause: error })
  }
}

/**
 * Returns the path of the file given in the manifest. As usual in Node, the extension can be omitted, or the path can
 * be a folder.
 */
function findProgram(folder: string, main: string): string {
  const named = resolve(folder, main)
  try {
    if (isSubPath(folder, named)) return createRequire(join(folder, 'plugin.json')).resolve(named)
  } catch {
    // reported below
  }
  throw new Error(`找不到它的代码：${main}`)
}

function activateOf(module: unknown): Activate | undefined {
  if (!isRecord(module) || typeof module.activate !== 'function') return undefined
  return (api) => (module as { activate: Activate }).activate(api)
}
