import { isAbsolute, resolve, sep } from 'node:path'

/** Stands for a part of a text that is only known at runtime. */
export const unknownPart = '\uFFFC'

/** The value of a variable or the output of a program, as far as it is known. */
export interface ShellValue {
  text: string
  /** Whether the text is a pattern for one or several names. */
  isPattern: boolean
}

/** A word of a command line. */
export interface ShellWord extends ShellValue {
  /** The word as written in the command line. */
  raw: string
  /** Whether a part of it is only known at runtime. */
  isUnknown: boolean
}

export const unknownValue: ShellValue = { text: unknownPart, isPattern: false }
export const emptyValue: ShellValue = { text: '', isPattern: false }
/** A number, date or similar text that can be a name but not a path. */
export const anyName: ShellValue = { text: '*', isPattern: true }

export function plainWord(text: string, raw = text): ShellWord {
  return { raw, text, isPattern: false, isUnknown: text.includes(unknownPart) }
}

export function wordOf({ text, isPattern }: ShellValue, raw = text): ShellWord {
  return { ...plainWord(text, raw), isPattern }
}

/** Returns the absolute paths of a word, relative to each of the folders. */
export function placesOf({ text }: ShellValue, folders: readonly string[]): string[] {
  if (text === '') return []
  const [, link, rest = ''] = /^\/proc\/(?:self|thread-self)\/(cwd|root)(?=\/|$)(.*)/.exec(text) ?? []
  if (link) return placesOf({ text: link === 'cwd' ? `.${rest}` : rest || '/', isPattern: false }, folders)
  return isAbsolute(text) ? [resolve(text)] : folders.map((folder) => resolve(folder, text))
}

/** Returns the folder that contains everything a pattern can match. Returns undefined if that could be anywhere. */
export function fixedFolder(path: string): string | undefined {
  const open = path.search(openPart)
  if (open < 0) return path
  const end = path.lastIndexOf(sep, open)
  return end < 0 ? undefined : resolve(path.slice(0, end + 1))
}

const openPart = new RegExp(`[*?[${unknownPart}]`)
