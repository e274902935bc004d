import { lineEndOf, splitLines, withLineEnds } from '../../../workspace/files/lines'

const variableWords = /^(?:(?:export|declare|const|let|var)\s+)+$/
const beginsVariable = /^(?:\/\*[^]*?\*\/\s*|\/\/[^\n]*\n\s*)*(?:export|declare|const|let|var)\s/

/**
 * Puts a whole function, class or method in the place of the one that a language server has found. Servers leave out
 * what models write with it: the words before a variable, the comment above, the sign behind.
 */
export function replaceDeclaration(
  text: string,
  found: { start: number; end: number },
  fresh: string,
): string {
  const code = withLineEnds(fresh, '\n').replace(/^(?:[ \t]*\n)+|\s+$/g, '')
  const line = text.lastIndexOf('\n', found.start - 1) + 1
  const indent = indentOf(text.slice(line, found.start))
  const before = text.slice(line + indent.length, found.start)
  const isWhole = before === '' || (variableWords.test(before) && beginsVariable.test(code.trimStart()))
  const start = isWhole ? line + indent.length - commentAbove(text.slice(0, line), code).length : found.start
  const endsAlike = /[;,]$/.test(code) && text[found.end] === code.at(-1)
  const end = found.end + (endsAlike ? 1 : 0)
  return text.slice(0, start) + withLineEnds(indented(code, indent), lineEndOf(text)) + text.slice(end)
}

/** The lines right above that the new code brings anew. */
function commentAbove(text: string, code: string): string {
  const mark = /^\s*(\/\*|\/\/|#)/.exec(code)?.[1]
  if (!mark) return ''
  const lines = splitLines(text)
  const isComment = (line: string) => line.trimStart().startsWith(mark) && !line.startsWith('#!')
  if (mark !== '/*') return lines.slice(lines.findLastIndex((line) => !isComment(line)) + 1).join('')
  const block = lines.slice(lines.findLastIndex(isComment)).join('')
  return /^[^]*?\*\//.exec(block)?.[0] === block.trimEnd() && !/\n\s*\n$/.test(block) ? block : ''
}

/** Models write a method as it stands in its file, or as if it stood alone. */
function indented(code: string, indent: string): string {
  const [first = '', ...rest] = code.split('\n')
  const level = levelOf(first, rest, indent)
  const moved = rest.map((line) =>
    line.trim() && line.startsWith(level) ? indent + line.slice(level.length) : line,
  )
  return [first.trimStart(), ...moved].join('\n')
}

/** The indent that belongs to the declaration itself; its first line often lacks it. */
function levelOf(first: string, rest: string[], indent: string): string {
  const last = rest.at(-1) ?? ''
  if (indentOf(first) || /^\s*(?:[)}\]]|end\b)/.test(last)) return indentOf(first) || indentOf(last)
  const isDeeper = rest.every((line) => !line.trim() || indentOf(line).length > indent.length)
  return isDeeper ? indent : ''
}

function indentOf(line: string): string {
  return /^[ \t]*/.exec(line)![0]
}
