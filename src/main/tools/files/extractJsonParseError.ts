/**
 * Looks for the name of a JSON file first, then for the first position behind it, and classifies
 * the whole text only if both were found. Otherwise the result is undefined.
 */
export interface JsonParseErrorInfo {
  file: string
  position?: number
  kind: 'control-char' | 'eof' | 'syntax' | 'unknown'
}

/** Extracts from npm's output which JSON file couldn't be parsed, and why. */
export function extractJsonParseError(text: string): JsonParseErrorInfo | undefined {
  const place = findPlace(text, /invalid\s+package\.json/i) ?? findPlace(text, /(?<=\S)\.json\b/)
  if (!place) return undefined
  return { ...place, kind: errorKind(text) }
}

function findPlace(text: string, ending: RegExp): Pick<JsonParseErrorInfo, 'file' | 'position'> | undefined {
  const named = ending.exec(text)
  if (!named) return undefined
  const end = named.index + named[0].length
  // Looking back at most 300 characters keeps this pattern from rescanning a long unbroken text at
  // each start; a longer path loses its beginning.
  const [file = ''] = /\S+$/.exec(text.slice(Math.max(0, end - 300), end)) ?? []
  const position = Number(/position\s+(\d+)/i.exec(text.slice(end))?.[1] ?? Number.NaN)
  if (Number.isNaN(position)) return undefined
  return Number.isFinite(position) ? { file, position } : { file }
}

function errorKind(text: string): JsonParseErrorInfo['kind'] {
  if (/control character/i.test(text)) return 'control-char'
  if (/unexpected (end of (input|file|json)|eof)/i.test(text)) return 'eof'
  return /unexpected/i.test(text) ? 'syntax' : 'unknown'
}
