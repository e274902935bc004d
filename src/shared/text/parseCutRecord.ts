import { parseRecord, type JsonRecord } from '../record'

/** A JSON object, also when its text was cut off: then all that had come by there. Undefined for any other text. */
export function parseCutRecord(text: string): JsonRecord | undefined {
  const whole = parseRecord(text)
  if (whole || !/^\s*\{/.test(text)) return whole
  // What breaks off in the middle of a name, a number or a word goes.
  const lastField = /(?:,|(?<=[{[]))\s*(?:"(?:[^"\\]|\\.)*"?\s*:?\s*[\w.+-]*)?$/
  return parseRecord(closed(text)) ?? parseRecord(closed(text.replace(lastField, '')))
}

/** The text with all that is open in it ended. */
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
