type LineEnd = '\n' | '\r\n'

/** The line end that a text mostly has, as its beginning shows. */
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

/** Gives a line end to lines that lack one because they stood last, and the last line the end that is wanted. */
export function joinLines(lines: readonly string[], lineEnd: LineEnd, endsWithLineEnd: boolean): string {
  const text = lines.map((line) => (line.endsWith('\n') ? line : line + lineEnd)).join('')
  return endsWithLineEnd ? text : text.replace(/\r?\n$/, '')
}
