import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { PluginManifest } from '../../shared/hostApi/plugin'
import { isRecord, type JsonRecord } from '../../shared/record'
import { messageOf } from '../../shared/result'
import { ignoreMissing } from '../base/files/fileEntry'
import { toFileName } from '../../shared/text/fileName'

/**
 * Reads the manifest of a plugin. Returns undefined if the folder contains none. For a folder with only a
 * `package.json`, the package name is the id.
 */
export async function readManifest(folder: string): Promise<PluginManifest | undefined> {
  const manifest = (await readJson(folder, 'plugin.json')) ?? (await readJson(folder, 'package.json'))
  if (!isRecord(manifest)) return undefined
  const id = manifest.id || manifest.name
  return typeof id === 'string' && id ? { ...manifest, id } : undefined
}

/** Reads the manifest of a plugin to install. It has to contain an id that can be used as a folder name. */
export async function readInstallable(folder: string, missingText: string): Promise<PluginManifest> {
  const manifest = await readJson(folder, 'plugin.json')
  if (manifest === undefined) throw new Error(missingText)
  const id = isRecord(manifest) ? manifest.id : undefined
  if (typeof id !== 'string' || !id) throw new Error('插件清单缺少 id 字段')
  if (toFileName(id) !== id) throw new Error(`插件的 id 不能用作文件夹名：${id}`)
  return { ...(manifest as object), id }
}

/** Returns undefined if the folder has no valid `package.json`. */
export async function readPackageFile(folder: string): Promise<JsonRecord | undefined> {
  const found = await readJson(folder, 'package.json').catch(() => undefined)
  return isRecord(found) ? found : undefined
}

async function readJson(folder: string, name: string): Promise<unknown> {
  const text = await readFile(join(folder, name), 'utf8').catch(ignoreMissing)
  if (text === undefined) return undefined
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''))
  } catch (error) {
    throw new Error(`${name} 不是有效的 JSON：${messageOf(error)}`, { cause: error })
  }
}
