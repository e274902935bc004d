import type { LineEnd } from './textFile'

/** The lines with their own line ends; a final one opens no further line. */
export function splitLines(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? []
}

/** Gives a line end to lines that lack one because they stood last, and the last line the end that is wanted. */
export function joinLines(lines: readonly string[], lineEnd: LineEnd, endsWithLineEnd: boolean): string {
  const text = lines.map((line) => (line.endsWith('\n') ? line : line + lineEnd)).join('')
  return endsWithLineEnd ? text : text.replace(/\r?\n$/, '')
}
