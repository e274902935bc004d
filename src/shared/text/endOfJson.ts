/**
 * Returns the index after the closing bracket of the JSON object or array that begins at `start`, or -1 if it isn't
 * closed.
 */
export function endOfJson(text: string, start: number): number {
  const marks = /["{}[\]]/g
  marks.lastIndex = start
  let depth = 0
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    if (mark[0] === '"') {
      const end = endOfString(text, mark.index)
      if (end < 0) return -1
      marks.lastIndex = end
      continue
    }
    depth += mark[0] === '{' || mark[0] === '[' ? 1 : -1
    if (depth === 0) return marks.lastIndex
  }
  return -1
}

function endOfString(text: string, start: number): number {
  const marks = /["\\]/g
  marks.lastIndex = start + 1
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    if (mark[0] === '"') return marks.lastIndex
    marks.lastIndex += 1
  }
  return -1
}
