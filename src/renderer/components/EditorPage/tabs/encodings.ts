import { parseRecord } from '../../../../shared/record'
import type { TextEncoding } from '../../../../shared/text/encodings'
import { isWithin, movedPath } from '../../../fileTypes/paths'
import { getSetting, setSetting } from '../../../storage/settingsDb'

const SETTING = 'editor.encodings'
const MAX_FILES = 200

const chosen = () => (parseRecord(getSetting(SETTING)) ?? {}) as Record<string, TextEncoding>

const store = (entries: [path: string, encoding: TextEncoding][]) =>
  setSetting(SETTING, JSON.stringify(Object.fromEntries(entries.slice(-MAX_FILES))))

/** Reads a text file in the encoding that the user has chosen for it, or else in the one that it seems to have. */
export const readInEncoding = (path: string) => hostApi.workspace.readFile(path, chosen()[path])

/** Writes a text file in its encoding, or in another one. Fails if the file no longer has the version `replaces`. */
export const writeInEncoding = (path: string, text: string, replaces?: string, to?: TextEncoding) =>
  hostApi.workspace.writeFile(path, text, replaces, { from: chosen()[path], to })

/** Stores the user's choice for a file. Without an encoding, it is detected again. */
export function chooseEncoding(path: string, encoding?: TextEncoding): void {
  const { [path]: _, ...others } = chosen()
  store([...Object.entries(others), ...(encoding ? [[path, encoding] as [string, TextEncoding]] : [])])
}

/** Keeps the choices for a file, or for those in a folder, that has been moved. */
export function moveEncodings(from: string, to: string): void {
  const entries = Object.entries(chosen())
  if (!entries.some(([path]) => isWithin(from, path))) return
  store(entries.map(([path, encoding]) => [movedPath(path, from, to), encoding]))
}
