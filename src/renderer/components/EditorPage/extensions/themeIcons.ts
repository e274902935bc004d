import { useEffect } from 'react'
import { create } from 'zustand'
import type { FileIconTheme } from '../../../../shared/hostApi/extension'
import { languageForFileName } from '../../../fileTypes/fileTypes'
import { isExtensionEnabled, onEnabledChange } from './enabled'

interface ThemeIcons {
  /** The enabled extension whose pictures are shown. */
  active?: { id: string; theme: FileIconTheme }
  /** The pictures read so far as data URLs, by their paths; null if one can't be read. */
  read: Record<string, string | null>
}

const useThemeIcons = create<ThemeIcons>()(() => ({ read: {} }))

/** Shows the pictures of the enabled icon theme while the component is mounted, and follows changes of it. */
export function useIconThemeOfExtensions(): void {
  useEffect(() => {
    void choose()
    return onEnabledChange(() => void choose())
  }, [])
}

async function choose(): Promise<void> {
  const installed = await hostApi.extension.listInstalled()
  const chosen = installed.findLast(({ id, hasFileIcons }) => hasFileIcons && isExtensionEnabled(id))
  if (chosen?.id === useThemeIcons.getState().active?.id) return
  const theme = chosen && (await hostApi.extension.getFileIcons(chosen.id))
  useThemeIcons.setState({ active: chosen && theme ? { id: chosen.id, theme } : undefined, read: {} })
}

interface Entry {
  name: string
  isFolder: boolean
  isOpen: boolean
}

/** Returns the picture of a file or folder in the enabled icon theme, as a data URL. */
export function useThemePicture(entry: Entry): string | undefined {
  const active = useThemeIcons(({ active }) => active)
  const path = active && active.theme.pictures[pictureFor(entry, active.theme) ?? '']
  const picture = useThemeIcons(({ read }) => (path ? read[path] : undefined))
  useEffect(() => {
    if (active && path && useThemeIcons.getState().read[path] === undefined) void readPicture(active.id, path)
  }, [active, path])
  return picture ?? undefined
}

const reading = new Set<string>()

async function readPicture(id: string, path: string): Promise<void> {
  if (reading.has(path)) return
  reading.add(path)
  const picture = await hostApi.extension.readPicture(id, path).catch(() => null)
  reading.delete(path)
  if (useThemeIcons.getState().active?.id === id)
    useThemeIcons.setState(({ read }) => ({ read: { ...read, [path]: picture } }))
}

/** Returns the id of the first picture that fits: by name, by the longest ending, by language, or the usual one. */
export function pictureFor({ name, isFolder, isOpen }: Entry, theme: FileIconTheme): string | undefined {
  const inAnyCase = (names: Record<string, string>) => names[name] ?? names[name.toLowerCase()]
  const byName = inAnyCase(theme.fileNames)
  if (byName) return byName
  if (isFolder)
    return (
      (isOpen ? inAnyCase(theme.folderNamesExpanded) : undefined) ??
      inAnyCase(theme.folderNames) ??
      (isOpen ? theme.folderExpanded : undefined) ??
      theme.folder
    )
  const parts = name.toLowerCase().split('.')
  const endings = parts.map((_, at) => parts.slice(at).join('.')).slice(parts.length > 1 ? 1 : 0)
  const byEnding = endings.map((ending) => theme.fileExtensions[ending]).find(Boolean)
  return byEnding ?? theme.languageIds[languageForFileName(name)] ?? theme.file
}
