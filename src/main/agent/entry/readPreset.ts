import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { userDataFolder } from '../../base/program/appFolders'
import { readJson } from '../../base/files/jsonFile'

/** A named way to run tasks; what a request says itself goes before it. */
interface TaskPreset {
  id: string
  mode?: string
  roleIds?: string[]
}

export async function readPreset(id: string): Promise<TaskPreset | undefined> {
  const folder = join(userDataFolder(), 'presets')
  // The id comes from the page: it is looked up, never made into a path.
  const names = await readdir(folder).catch(() => [])
  const name = names.find((file) => file === `${id}.json`)
  const preset = name && (await readJson(join(folder, name), isPreset))
  if (!preset) console.warn(`[Agent] 没有这个预设：${id}`)
  return preset || undefined
}

function isPreset(value: unknown): value is TaskPreset {
  return typeof value === 'object' && value !== null && typeof (value as TaskPreset).id === 'string'
}
