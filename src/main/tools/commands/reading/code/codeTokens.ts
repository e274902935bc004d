/*
 * Maps programs to a language family and splits their code into tokens with sticky patterns. At
 * each position, the tokenizer tries blanks and comments, then quoted texts, then names, and
 * finally symbols. Quoted texts are unquoted and unescaped, and marked with what they can contain.
 */
import { programOf } from '../../programs/programs'

export type CodeLanguage = 'script' | 'python' | 'perl' | 'awk'

/**
 * `holds` tells how a text may embed values: "template" for backticks in scripts, "format" for an
 * f prefix, and "variables" for double quotes in the Perl family.
 */
export type CodeToken =
  | { kind: 'text'; text: string; holds: 'text' | 'template' | 'format' | 'variables' }
  | { kind: 'name' | 'mark' | 'command'; text: string }

/** Returns the programming language that a program runs, or undefined if it runs no code. */
export function languageOf(program: string): CodeLanguage | undefined {
  const known = programOf(program)?.runs?.code
  if (known) return known
  if (/^(?:node|deno|tsx|ts-node|osascript)$/.test(program)) return 'script'
  if (/^python[\d.]*$/.test(program)) return 'python'
  // Ruby and PHP share the rules of Perl.
  if (/^(?:perl|ruby|php)$/.test(program)) return 'perl'
  return /^[gm]?awk$/.test(program) ? 'awk' : undefined
}

const blank = { script: /\s+|\/\/[^\n]*|\/\*[^]*?(?:\*\/|$)/y, other: /\s+|#[^\n]*/y }
/**
 * Triple quotes come first, or `"""` would be read as an empty text and an open quote. Closing
 * quotes are optional, so incomplete code still yields tokens.
 */
const quoted =
  /([rbfu]{0,2})("""[^]*?(?:"""|$)|'''[^]*?(?:'''|$)|"(?:\\[^]|[^"\\\n])*"?|'(?:\\[^]|[^'\\\n])*'?)|`(?:\\[^]|[^`\\])*`?/iy
const name = /[$@]?[\p{L}_][\p{L}\d_]*|\$(?=\{|\()/uy
/**
 * The final `[^]` matches any character, so the loop in `readCodeTokens` always advances.
 */
const mark = /::|->|\?\.|=>|==+|!==?|[<>]=|\d[\w.]*|[^]/y

/**
 * Splits program code into texts, names and symbols. The same rules are precise enough for all supported languages.
 */
export function readCodeTokens(code: string, language: CodeLanguage): CodeToken[] {
  const tokens: CodeToken[] = []
  const space = language === 'script' ? blank.script : blank.other
  for (let at = 0; at < code.length;) {
    const take = (pattern: RegExp) => {
      // The patterns are shared and sticky, so each attempt must set its own start.
      pattern.lastIndex = at
      const found = pattern.exec(code)
      at += found?.[0].length ?? 0
      return found
    }
    if (take(space)) continue
    // Must precede names, or the prefix of `f"..."` would become a name.
    const text = take(quoted)
    if (text) tokens.push(textToken(text, language))
    else {
      const named = take(name)?.[0]
      tokens.push(named ? { kind: 'name', text: named } : { kind: 'mark', text: take(mark)![0] })
    }
  }
  return tokens
}

function textToken([whole, prefix = '', literal]: RegExpExecArray, language: CodeLanguage): CodeToken {
  if (literal === undefined) {
    const text = unescape(whole.replace(/^`|`$/g, ''))
    // Outside scripts, backticks run a shell command.
    return language === 'script' ? { kind: 'text', text, holds: 'template' } : { kind: 'command', text }
  }
  const inside = literal.replace(/^("""|'''|"|')([^]*?)\1?$/, '$2')
  const text = /r/i.test(prefix) ? inside : unescape(inside)
  const hasVariables = language === 'perl' && literal.startsWith('"')
  return { kind: 'text', text, holds: /f/i.test(prefix) ? 'format' : hasVariables ? 'variables' : 'text' }
}

function unescape(text: string): string {
  // A single pass keeps escaped backslashes intact: `\\n` becomes a backslash and "n", not a line
  // break. `\x41` becomes "A", and a backslash before a line break vanishes with it.
  return text.replace(/\\(x[\da-f]{2}|u[\da-f]{4}|[^])/gi, (_, escape: string) => {
    if (escape.length > 1) return String.fromCharCode(Number.parseInt(escape.slice(1), 16))
    return { n: '\n', t: '\t', r: '\r', '0': '\0', '\n': '' }[escape] ?? escape
  })
}
