export type JsonRecord = Record<string, unknown>

/** Whether a value from outside is an object with named members. */
export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The same with nothing but texts in it. */
export function isTextRecord(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every((text) => typeof text === 'string')
}

/** Undefined when the text is no JSON object. */
export function parseRecord(text: string | null | undefined): JsonRecord | undefined {
  const value = parseJson(text)
  return isRecord(value) ? value : undefined
}

/** Empty when the text is no JSON list. */
export function parseList(text: string | null | undefined): unknown[] {
  return listOf(parseJson(text))
}

/** Empty when a value from outside is no list. */
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** A value from outside as text, a number too; empty when it is neither. */
export function textOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}

/** Undefined when the text is no JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return JSON.parse(text ?? '')
  } catch {
    return undefined
  }
}
