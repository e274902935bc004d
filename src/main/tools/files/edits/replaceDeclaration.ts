import { indentOf, lineEndOf, withLineEnds } from '../../../workspace/files/lines'
import { splitLines } from '../../../../shared/text/splitLines'

const variableWords = /^(?:(?:export|declare|const|let|var)\s+)+$/
const comments = /^(?:\/\*[^]*?\*\/\s*|\/\/[^\n]*\n\s*|#(?![\w[])[^\n]*\n\s*)*/ // #name is a private member
const beginsVariable = /^(?:export|declare|const|let|var)\s/
const pythonHead = /^[ \t]*(?:(?:async\s+)?def\s[^]*?|class\s[^{}]*?):[ \t]*(?:#.*)?$/m

/**
 * Puts a whole function, class or method in the place of the one that a language server has found. Servers leave out
 * what models write with it: the words before it, the comment above, the signs behind. What models leave out stays:
 * decorators and `export`, by which others know it.
 */
export function replaceDeclaration(
  text: string,
  found: { start: number; end: number },
  fresh: string,
): { text: string; kept: string } {
  const code = withLineEnds(fresh, '\n').replace(/^(?:[ \t]*\n)+|\s+$/g, '')
  const line = text.lastIndexOf('\n', found.start - 1) + 1
  const indent = indentOf(text.slice(line, found.start))
  const before = text.slice(line + indent.length, found.start)
  const bare = code.trimStart().replace(comments, '')
  const isWholeLine = before !== '' && bare.startsWith(before)
  const isWhole = before === '' || isWholeLine || (variableWords.test(before) && beginsVariable.test(bare))
  const foundEnd = found.start + text.slice(found.start, found.end).trimEnd().length // some reach to the next one
  const declared = text.slice(isWhole ? line + indent.length : found.start, foundEnd)
  const kept = bare && missingHead(declared, bare)
  const start = isWhole ? line + indent.length - commentAbove(text.slice(0, line), code).length : found.start
  const end = foundEnd + signsBehind(text.slice(foundEnd), code, isWholeLine).length
  const next = indented(code, indent).replace(comments, (comment) => comment + kept)
  return { text: text.slice(0, start) + withLineEnds(next, lineEndOf(text)) + text.slice(end), kept }
}

/** Decorators and `export`, where the old code has them and the new one has none. */
function missingHead(old: string, fresh: string): string {
  const [decorators, exported] = headOf(old)
  const [freshDecorators, freshExported] = headOf(fresh)
  return (freshDecorators ? '' : decorators) + (freshExported ? '' : exported)
}

function headOf(code: string): [decorators: string, exported: string] {
  const [, decorators = '', exported = ''] = declarationHead.exec(code) ?? []
  return [decorators, exported]
}

const inBrackets = (depth: number): string =>
  `(?:[^()'"\`]|'(?:\\\\.|[^'\\\\])*'|"(?:\\\\.|[^"\\\\])*"|\`[^\`]*\`${depth ? `|\\(${inBrackets(depth - 1)}\\)` : ''})*`
const declarationHead = new RegExp(
  `^((?:@[\\w.$]+(?:\\(${inBrackets(4)}\\))?\\s*)*)(export\\s+(?:default\\s+)?)?`,
)

/** What stands behind the old code on its line, as far as the new one brings it, too. */
function signsBehind(rest: string, code: string, isWholeLine: boolean): string {
  const behind = /^[^\r\n]*/.exec(rest)![0]
  if (isWholeLine && code.endsWith(behind)) return behind
  return /[;,]$/.test(code) && rest[0] === code.at(-1) ? rest[0]! : ''
}

/** The lines right above that the new code brings anew. */
function commentAbove(text: string, code: string): string {
  const mark = /^\s*(\/\*|\/\/|#(?![\w[]))/.exec(code)?.[1]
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
  if (indentOf(first)) return indentOf(first)
  const head = pythonHead
    .exec([first, ...rest].join('\n'))?.[0]
    .split('\n')
    .at(-1)
  if (head && head !== first && /^\s*(?:\)|async|def|class)/.test(head)) return indentOf(head)
  if (!head && /^\s*(?:[)}\]]|end\b)/.test(last)) return indentOf(last)
  const isDeeper = rest.every((line) => !line.trim() || indentOf(line).length > indent.length)
  return isDeeper ? indent : ''
}
