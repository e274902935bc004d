import { isAbsolute, resolve } from 'node:path'

/** Stands in a text for a part that only the running shell knows. */
export const unknownPart = '\uFFFC'

/** What a variable holds or a program prints, as far as it can be told beforehand. */
export interface ShellValue {
  text: string
  /** Stands for several names, or for one of several. */
  isPattern: boolean
}

/** One word of a command line. */
export interface ShellWord extends ShellValue {
  /** As it was written. */
  raw: string
  /** Part of it is known only when the command runs. */
  isUnknown: boolean
}

export const unknownValue: ShellValue = { text: unknownPart, isPattern: false }
export const nothing: ShellValue = { text: '', isPattern: false }
/** A number, a date or the like: some name, but no path. */
export const someName: ShellValue = { text: '*', isPattern: true }

export function plainWord(text: string, raw = text): ShellWord {
  return { raw, text, isPattern: false, isUnknown: text.includes(unknownPart) }
}

export function wordOf({ text, isPattern }: ShellValue, raw = text): ShellWord {
  return { ...plainWord(text, raw), isPattern }
}

/** The absolute path that a word leads to from each of these folders. */
export function placesOf({ text }: ShellValue, folders: readonly string[]): string[] {
  if (text === '') return []
  const [, link, rest = ''] = /^\/proc\/(?:self|thread-self)\/(cwd|root)(?=\/|$)(.*)/.exec(text) ?? []
  if (link) return placesOf({ text: link === 'cwd' ? `.${rest}` : rest || '/', isPattern: false }, folders)
  return isAbsolute(text) ? [resolve(text)] : folders.map((folder) => resolve(folder, text))
}

/** The folder in which everything lies that a path with patterns may mean; nothing when that may be anywhere. */
export function fixedFolder(path: string): string | undefined {
  const open = path.search(openPart)
  if (open < 0) return path
  const folder = path.slice(0, path.slice(0, open).lastIndexOf('/') + 1)
  return folder === '' ? undefined : folder
}

const openPart = new RegExp(`[*?[${unknownPart}]`)
