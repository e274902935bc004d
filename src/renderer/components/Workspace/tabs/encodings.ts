import { isRecord, parseRecord } from '../../../../shared/record'
import type { TextEncoding } from '../../../../shared/text/encodings'
import { getSetting, setSetting } from '../../../storage/settingsDb'

const SETTING = 'editor.encodings'
const MAX_FILES = 200

const chosen = () => {
  const stored = parseRecord(getSetting(SETTING))
  return (isRecord(stored) ? stored : {}) as Record<string, TextEncoding>
}

/** Returns the encoding that the user has chosen for a file; undefined if it is detected. */
export const chosenEncoding = (path: string): TextEncoding | undefined => chosen()[path]

export function chooseEncoding(path: string, encoding: TextEncoding): void {
  const { [path]: _, ...others } = chosen()
  const newest = [...Object.entries(others), [path, encoding]].slice(-MAX_FILES)
  setSetting(SETTING, JSON.stringify(Object.fromEntries(newest)))
}
