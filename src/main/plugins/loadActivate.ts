import { createRequire } from 'node:module'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { PluginRecord } from '../../shared/hostApi/plugin'
import { isRecord } from '../../shared/record'
import { messageOf } from '../../shared/result'
import { isSubPath } from '../base/files/paths'
import type { PluginApi } from './createPluginApi'

type Activate = (api: PluginApi) => unknown

/** How often each file has failed to load: a failure is remembered for the address, so the next one differs. */
const failures = new Map<string, number>()

/** What starts a plugin's code; undefined when it has none. Throws the reason when the code can't be loaded. */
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
    const inner = isRecord(exported) ? exported.default : undefined // of a module that was translated
    return activateOf(module) ?? activateOf(exported) ?? activateOf(inner)
  } catch (error) {
    failures.set(file, (tries ?? 0) + 1)
    const [reason] = messageOf(error).split('\n') // then come the files that wanted to load it
    throw new Error(`它的代码无法加载：${reason}`, { cause: error })
  }
}

/** The file that a manifest names; as everywhere in Node, its ending may be left out, or it is a folder. */
function findProgram(folder: string, main: string): string {
  const named = resolve(folder, main)
  try {
    if (isSubPath(folder, named)) return createRequire(join(folder, 'plugin.json')).resolve(named)
  } catch {
    // told below
  }
  throw new Error(`找不到它的代码：${main}`)
}

function activateOf(module: unknown): Activate | undefined {
  if (!isRecord(module) || typeof module.activate !== 'function') return undefined
  return (api) => (module as { activate: Activate }).activate(api)
}
