import type { ReplaceOptions } from '../../../shared/hostApi/workspace'
import { literalPattern } from '../../base/text/literalPattern'

type UserPattern = Omit<ReplaceOptions, 'replaceText'>

/** Returns the regular expression of a user's search; undefined if the query is empty or invalid. */
export function userPattern(options: UserPattern): RegExp | undefined {
  if (!options.query) return undefined
  const query = options.useRegex ? options.query : literalPattern(options.query)
  // Unlike \b, this also works for Chinese words and for words that begin or end with a symbol.
  const source = options.matchWholeWord ? `(?<!\\w)(?:${query})(?!\\w)` : query
  const flags = options.matchCase ? '' : 'i'
  // With the "u" flag an emoji is one character, but some patterns such as "\\-" are valid only without it.
  return (options.useRegex && compiled(source, `${flags}u`)) || compiled(source, flags)
}

function compiled(source: string, flags: string): RegExp | undefined {
  try {
    return new RegExp(source, flags)
  } catch {
    return undefined
  }
}

/** Returns the regular expression of a model's search. An invalid pattern is searched as plain text. */
export function toolPattern(pattern: string, caseSensitive: boolean): RegExp {
  if (pattern.startsWith('(?i)')) return toolPattern(pattern.slice(4), false) // other search tools support this prefix
  const flags = caseSensitive ? '' : 'i'
  try {
    const regExp = new RegExp(pattern, /\\[pP]\{|\\u\{/.test(pattern) ? `${flags}u` : flags)
    // A leading ".*" doesn't change what matches, but makes each attempt scan the rest of the line.
    return new RegExp(pattern.replace(/^\^?(\.\*\??)+/, ''), regExp.flags)
  } catch {
    return new RegExp(literalPattern(pattern), flags)
  }
}
