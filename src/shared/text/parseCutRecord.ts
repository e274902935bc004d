import { parseRecord, type JsonRecord } from '../record'

/**
 * Parses a JSON object, even if its text was cut off: then it returns the fields up to there. Returns undefined for any
 * other text.
 */
export function parseCutRecord(text: string): JsonRecord | undefined {
  const whole = parseRecord(text)
  if (whole || !/^\s*\{/.test(text)) return whole
  // Matches an incomplete last name, number or word, which is dropped.
  const lastField = /(?:,|(?<=[{[]))\s*(?:"(?:[^"\\]|\\.)*"?\s*:?\s*[\w.+-]*)?$/
  return parseRecord(closed(text)) ?? parseRecord(closed(text.replace(lastField, '')))
}

/** Closes all open strings, arrays and objects. */
function closed(text: string): string {
  const open: string[] = []
  let isInString = false
  for (const [mark] of text.matchAll(/\\[^]|["{}[\]]/g)) {
    if (mark === '"') isInString = !isInString
    else if (isInString || mark.startsWith('\\')) continue
    else if (mark === '{' || mark === '[') open.push(mark === '{' ? '}' : ']')
    else open.pop()
  }
  const end = isInString ? `${text.replace(/\\(?:u[\da-f]{0,3})?$/i, '')}"` : text
  return end + open.reverse().join('')
}
