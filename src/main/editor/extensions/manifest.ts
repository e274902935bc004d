import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ExtensionMenuItem, FileIconTheme, InstalledExtension } from '../../../shared/hostApi/extension'
import { isRecord, listOf, parseRecord, textOf } from '../../../shared/record'
import { readFileIcons } from './fileIcons'

/** Limits the menu entries of an extension, because they come from a third party and the page must draw them. */
const mostMenuItems = 50
const longestTitle = 80

export interface Manifest {
  extension: Omit<InstalledExtension, 'hasFileIcons'>
  /** Reads its icon theme for files, which can be a large file. Returns null if it has none, or one without pictures. */
  readFileIcons(): Promise<FileIconTheme | null>
  menuItems(menuId: string): ExtensionMenuItem[]
}

/** Returns the manifest of an extension; undefined if the folder contains none. */
export async function readManifest(folder: string): Promise<Manifest | undefined> {
  const found = await readRecord(join(folder, 'package.json'))
  const name = textOf(found?.name)
  const publisher = textOf(found?.publisher)
  if (!found || !name || !publisher) return undefined
  const translated = await readTexts(folder)
  const id = `${publisher}.${name}`
  const contributes = isRecord(found.contributes) ? found.contributes : {}
  const [icons] = listOf(contributes.iconThemes).filter(isRecord)
  const themePath = textOf(icons?.path)
  const extension = {
    id,
    name,
    displayName: translated(found.displayName) || name,
    version: textOf(found.version) || '0.0.0',
    publisher,
    description: translated(found.description),
  }
  const titles = new Map(
    listOf(contributes.commands)
      .filter(isRecord)
      .map(({ command, title }) => [textOf(command), translated(title)]),
  )
  const menus = isRecord(contributes.menus) ? contributes.menus : {}
  return {
    extension,
    async readFileIcons() {
      const theme = themePath ? await readFileIcons(folder, themePath) : null
      return theme && Object.keys(theme.pictures).length > 0 ? theme : null
    },
    menuItems: (menuId) =>
      (Object.hasOwn(menus, menuId) ? listOf(menus[menuId]) : [])
        .filter(isRecord)
        .map(({ command, title, group, when }) => ({
          command: textOf(command),
          title: (translated(title) || titles.get(textOf(command)) || textOf(command)).slice(0, longestTitle),
          group: textOf(group) || undefined,
          when: textOf(when) || undefined,
          extensionId: id,
        }))
        .filter((item) => item.command)
        .slice(0, mostMenuItems),
  }
}

/**
 * Returns a function that translates texts such as "%displayName%" with the extension's files, preferably to Chinese.
 */
async function readTexts(folder: string): Promise<(value: unknown) => string> {
  const [chinese, usual] = await Promise.all(
    ['package.nls.zh-cn.json', 'package.nls.json'].map((name) => readRecord(join(folder, name))),
  )
  return (value) => {
    const text = isRecord(value) ? textOf(value.value) : textOf(value)
    const [, key] = /^%([^%]+)%$/.exec(text) ?? []
    if (!key) return text
    const found = [chinese, usual].find((texts) => texts && Object.hasOwn(texts, key))?.[key]
    return (isRecord(found) ? textOf(found.message) : textOf(found)) || key
  }
}

const readRecord = async (path: string) => parseRecord(await readFile(path, 'utf8').catch(() => undefined))
