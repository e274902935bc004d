/** Splits a text into lines that keep their line breaks. A trailing line break doesn't add an empty line. */
export function splitLines(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? []
}
