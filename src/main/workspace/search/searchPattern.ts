import type { ReplaceOptions } from '../../../shared/hostApi/workspace'
import { literalPattern } from '../../base/text/literalPattern'

type UserPattern = Omit<ReplaceOptions, 'replaceText'>

/** The pattern of a search by the user; undefined for an empty query or one that is no regular expression. */
export function userPattern(options: UserPattern): RegExp | undefined {
  if (!options.query) return undefined
  const query = options.useRegex ? options.query : literalPattern(options.query)
  // Unlike \b this also finds words that begin or end with a sign, and Chinese ones.
  const source = options.matchWholeWord ? `(?<!\\w)(?:${query})(?!\\w)` : query
  const flags = options.matchCase ? '' : 'i'
  // Only with "u" is an emoji one character; it also forbids much that others allow, such as "\\-".
  return (options.useRegex && compiled(source, `${flags}u`)) || compiled(source, flags)
}

function compiled(source: string, flags: string): RegExp | undefined {
  try {
    return new RegExp(source, flags)
  } catch {
    return undefined
  }
}

/** The pattern of a search by a model, which takes one that does not compile literally. */
export function toolPattern(pattern: string, caseSensitive: boolean): RegExp {
  if (pattern.startsWith('(?i)')) return toolPattern(pattern.slice(4), false) // as other search tools have it
  const flags = caseSensitive ? '' : 'i'
  try {
    const regExp = new RegExp(pattern, /\\[pP]\{|\\u\{/.test(pattern) ? `${flags}u` : flags)
    // What may come first is no condition, but costs a look at the rest of the line for each of its letters.
    return new RegExp(pattern.replace(/^\^?(\.\*\??)+/, ''), regExp.flags)
  } catch {
    return new RegExp(literalPattern(pattern), flags)
  }
}
