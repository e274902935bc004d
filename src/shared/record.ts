export type JsonRecord = Record<string, unknown>

/** Returns whether a value is an object, and neither null nor an array. */
export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Returns whether a value is an object that contains only strings. */
export function isTextRecord(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every((text) => typeof text === 'string')
}

/** Parses a JSON object. Returns undefined when the text isn't one. */
export function parseRecord(text: string | null | undefined): JsonRecord | undefined {
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}

/** Parses a JSON array. Returns an empty one when the text isn't one. */
export function parseList(text: string | null | undefined): unknown[] {
  return listOf(parseJson(text))
}

/** Returns the value if it is an array, else an empty one. */
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** Converts a string or number to a string; returns an empty one for anything else. */
export function textOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}

/** Parses JSON. Returns undefined when the text isn't valid. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return undefined
  }
}
