import { pathToFileURL } from 'node:url'
import { resolve } from 'node:path'
import type { PluginRecord } from '../../shared/hostApi/plugin'
import { isRecord } from '../../shared/record'
import { isFile } from '../base/files/fileEntry'
import { isSubPath } from '../base/files/paths'
import type { PluginApi } from './createPluginApi'

type Activate = (api: PluginApi) => unknown

/** How often each file has failed to load: a failure is remembered for the address, so the next one differs. */
const failures = new Map<string, number>()

/** What starts a plugin's code; nothing when it has none, or none that loads. */
export async function loadActivate({ manifest, path }: PluginRecord): Promise<Activate | undefined> {
  const main = manifest.main || manifest.browser
  const file = typeof main === 'string' ? resolve(path, main) : path
  if (!isFile(file) || !isSubPath(path, file)) return undefined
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
    console.warn(`[Plugin] Failed to load activate function for "${manifest.id}":`, error)
    return undefined
  }
}

function activateOf(module: unknown): Activate | undefined {
  if (!isRecord(module) || typeof module.activate !== 'function') return undefined
  return (api) => (module as { activate: Activate }).activate(api)
}
