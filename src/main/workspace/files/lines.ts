type LineEnd = '\n' | '\r\n'

/** Returns the line end that most lines at the beginning of a text have. */
export function lineEndOf(text: string): LineEnd {
  const beginning = text.slice(0, 100_000)
  const all = beginning.split('\n').length - 1
  const windows = beginning.split('\r\n').length - 1
  return windows > all / 2 ? '\r\n' : '\n'
}

export function withLineEnds(text: string, lineEnd: LineEnd): string {
  const plain = text.replaceAll('\r\n', '\n')
  return lineEnd === '\n' ? plain : plain.replaceAll('\n', lineEnd)
}

export function indentOf(line: string): string {
  return /^[ \t]*/.exec(line)![0]
}

/** Joins lines, adding missing line ends. `endsWithLineEnd` says whether the last line gets one. */
export function joinLines(lines: readonly string[], lineEnd: LineEnd, endsWithLineEnd: boolean): string {
  const text = lines.map((line) => (line.endsWith('\n') ? line : line + lineEnd)).join('')
  return endsWithLineEnd ? text : text.replace(/\r?\n$/, '')
}
