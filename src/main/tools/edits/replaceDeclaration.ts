import { indentOf, lineEndOf, withLineEnds } from '../../workspace/files/lines'
import { splitLines } from '../../../shared/text/splitLines'

const variableWords = /^(?:(?:export|declare|const|let|var)\s+)+$/
const comments = /^(?:\/\*[^]*?\*\/\s*|\/\/[^\n]*\n\s*|#(?![\w[])[^\n]*\n\s*)*/ // `#name` is a private member, not a comment
const beginsVariable = /^(?:export|declare|const|let|var)\s/
const pythonHead = /^[ \t]*(?:(?:async\s+)?def\s[^]*?|class\s[^{}]*?):[ \t]*(?:#.*)?$/m

/**
 * Replaces a function, class or method found by a language server. The found range lacks parts that models include in
 * the new code: keywords before the name, the comment above, punctuation after it. Decorators and `export` are kept
 * if the new code omits them.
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
  const foundEnd = found.start + text.slice(found.start, found.end).trimEnd().length // some servers include the space up to the next declaration
  const declared = text.slice(isWhole ? line + indent.length : found.start, foundEnd)
  const kept = bare && missingHead(declared, bare)
  const start = isWhole ? line + indent.length - commentAbove(text.slice(0, line), code).length : found.start
  const end = foundEnd + punctuationAfter(text.slice(foundEnd), code, isWholeLine).length
  const next = indented(code, indent).replace(comments, (comment) => comment + kept)
  return { text: text.slice(0, start) + withLineEnds(next, lineEndOf(text)) + text.slice(end), kept }
}

/** Returns the decorators and `export` of the old code if the new code has none. */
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

/** Returns the text after the old declaration that the new code also includes. */
function punctuationAfter(rest: string, code: string, isWholeLine: boolean): string {
  const behind = /^[^\r\n]*/.exec(rest)![0]
  if (isWholeLine && code.endsWith(behind)) return behind
  return /[;,]$/.test(code) && rest[0] === code.at(-1) ? rest[0]! : ''
}

/** Returns the comment directly above the declaration if the new code includes one. */
function commentAbove(text: string, code: string): string {
  const mark = /^\s*(\/\*|\/\/|#(?![\w[]))/.exec(code)?.[1]
  if (!mark) return ''
  const lines = splitLines(text)
  const isComment = (line: string) => line.trimStart().startsWith(mark) && !line.startsWith('#!')
  if (mark !== '/*') return lines.slice(lines.findLastIndex((line) => !isComment(line)) + 1).join('')
  const block = lines.slice(lines.findLastIndex(isComment)).join('')
  return /^[^]*?\*\//.exec(block)?.[0] === block.trimEnd() && !/\n\s*\n$/.test(block) ? block : ''
}

/** Indents the new code like the old declaration. Models write a method either with its indentation or without. */
function indented(code: string, indent: string): string {
  const [first = '', ...rest] = code.split('\n')
  const level = indentOfDeclaration(first, rest, indent)
  const moved = rest.map((line) =>
    line.trim() && line.startsWith(level) ? indent + line.slice(level.length) : line,
  )
  return [first.trimStart(), ...moved].join('\n')
}

/** Returns the indentation of the declaration in the new code, which is often missing in its first line. */
function indentOfDeclaration(first: string, rest: string[], indent: string): string {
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
