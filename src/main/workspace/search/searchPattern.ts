import type { ReplaceOptions, SearchOptions } from '../../../shared/hostApi/workspace'
import { globMatcher } from '../../base/text/glob'
import { literalPattern } from '../../base/text/literalPattern'

type PatternOptions = Omit<ReplaceOptions, 'replaceText'>

/** The pattern of a search in files; undefined for an empty query or one that is no regular expression. */
export function searchPattern(options: PatternOptions): RegExp | undefined {
  if (!options.query) return undefined
  const query = options.useRegex ? options.query : literalPattern(options.query)
  // Unlike \b this also finds words that begin or end with a sign, and Chinese ones.
  const source = options.matchWholeWord ? `(?<!\\w)(?:${query})(?!\\w)` : query
  try {
    return new RegExp(source, options.matchCase ? 'gm' : 'gim')
  } catch {
    return undefined
  }
}

/** Only a regular expression gives "$1" and its like a meaning; any other text is put in as typed. */
export function replaceMatches(text: string, pattern: RegExp, options: ReplaceOptions): string {
  return options.useRegex
    ? text.replace(pattern, options.replaceText)
    : text.replace(pattern, () => options.replaceText)
}

/** Whether a file, named by its path below the searched folder, is to be searched. */
export function fileFilter({
  includePatterns = [],
  excludePatterns = [],
}: Pick<SearchOptions, 'includePatterns' | 'excludePatterns'>): (path: string) => boolean {
  const include = includePatterns.filter(Boolean).map(globMatcher)
  const exclude = excludePatterns.filter(Boolean).map(globMatcher)
  return (path) =>
    !exclude.some((matches) => matches(path)) &&
    (include.length === 0 || include.some((matches) => matches(path)))
}
