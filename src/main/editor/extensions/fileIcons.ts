/*
 * Reads an icon theme for files, and its pictures, from an unpacked extension. The theme comes
 * first: it maps file names, endings and languages to icon ids, and ids to picture paths. Pictures
 * are then read by path and returned as data URLs. Both steps resolve links, refuse paths outside
 * the extension's folder and answer null for what they can't use.
 */
import { readFile, stat } from 'node:fs/promises'
import { dirname, extname, join, normalize } from 'node:path'
import { parse } from 'jsonc-parser'
import type { FileIconTheme } from '../../../shared/hostApi/extension'
import { isRecord, textOf } from '../../../shared/record'
import { isSubPath, realPathOf } from '../../base/files/paths'

/**
 * In bytes, before base64 makes the text a third longer.
 */
const largestPicture = 200_000
const mimeTypes: Record<string, string> = { '.svg': 'image/svg+xml', '.png': 'image/png' }

/** Reads an icon theme. Themes whose icons are letters of a font have no pictures. */
export async function readFileIcons(folder: string, path: string): Promise<FileIconTheme | null> {
  const file = join(folder, path)
  if (!isInside(folder, file)) return null
  // Themes may contain comments, which JSON.parse would reject.
  const theme: unknown = parse(await readFile(file, 'utf8').catch(() => ''))
  if (!isRecord(theme)) return null
  const definitions = Object.entries(isRecord(theme.iconDefinitions) ? theme.iconDefinitions : {})
  // Icon paths are relative to the theme's file, but readPicture needs them relative to the
  // extension's folder. For themes/icons.json, ../img/a.svg becomes img/a.svg.
  const pictures = definitions.flatMap(([id, icon]) => {
    const picture = isRecord(icon) && textOf(icon.iconPath)
    return picture ? [[id, normalize(join(dirname(path), picture))]] : []
  })
  const texts = (value: unknown, keyOf = (key: string) => key): Record<string, string> =>
    Object.fromEntries(
      Object.entries(isRecord(value) ? value : {}).flatMap(([key, id]) =>
        typeof id === 'string' ? [[keyOf(key), id]] : [],
      ),
    )
  return {
    pictures: Object.fromEntries(pictures),
    fileNames: texts(theme.fileNames),
    fileExtensions: texts(theme.fileExtensions, (ending) => ending.toLowerCase()),
    languageIds: texts(theme.languageIds),
    folderNames: texts(theme.folderNames),
    folderNamesExpanded: texts(theme.folderNamesExpanded),
    file: textOf(theme.file) || undefined,
    folder: textOf(theme.folder) || undefined,
    folderExpanded: textOf(theme.folderExpanded) || undefined,
  }
}

export async function readPicture(folder: string, path: string): Promise<string | null> {
  const file = join(folder, path)
  // Other endings have no type here, which leads to null below.
  const type = mimeTypes[extname(file).toLowerCase()]
  const found = type && isInside(folder, file) && (await stat(file).catch(() => undefined))
  if (!found || !found.isFile() || found.size > largestPicture) return null
  return `data:${type};base64,${(await readFile(file)).toString('base64')}`
}

/** A package may contain links and paths that lead out of its folder. */
const isInside = (folder: string, file: string) => isSubPath(realPathOf(folder), realPathOf(file))
