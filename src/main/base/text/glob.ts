const BRACES = /\{([^{}]*,[^{}]*)\}/
const MAX_ALTERNATIVES = 200

/**
 * Returns a function that matches paths with "/" as separator against a pattern with `*`, `?`, `**` and `{a,b}`. Case
 * is ignored. A pattern without "/" is matched against the file name. Brackets are ordinary characters, because many
 * file names contain them. Regular expressions are not used, since a long pattern could backtrack endlessly.
 */
export function globMatcher(pattern: string): (path: string) => boolean {
  const alternatives = expandBraces(cleanPattern(pattern).toLowerCase()).map((text) => text.split('/'))
  return (path) => {
    const parts = path.toLowerCase().split('/')
    return alternatives.some((wanted) =>
      wanted.length === 1 && wanted[0] !== '**'
        ? matchesName(wanted[0]!, parts.at(-1)!)
        : matches(wanted, parts, '**', matchesName),
    )
  }
}

/** Returns a function that says whether a path matches one of the patterns. Blank patterns match nothing. */
export function anyGlob(patterns: readonly string[] = []): (path: string) => boolean {
  const matchers = patterns.filter((pattern) => pattern.trim()).map(globMatcher)
  return (path) => matchers.some((matches) => matches(path))
}

/** Like `globMatcher`, but a pattern without wildcards matches any part of the name; with "/", any part of the path. */
export function nameMatcher(pattern: string): (path: string) => boolean {
  if (/[*?]/.test(pattern) || BRACES.test(pattern)) return globMatcher(pattern)
  const part = pattern.trim().toLowerCase().replace(/^\.\//, '')
  return (path) => {
    const subject = part.includes('/') ? path : path.slice(path.lastIndexOf('/') + 1)
    return subject.toLowerCase().includes(part)
  }
}

function cleanPattern(pattern: string): string {
  return pattern
    .trim()
    .replaceAll('\\', '/')
    .replace(/^(\.?\/)+/, '')
    .replace(/\/+$/, '')
}

function matchesName(pattern: string, name: string): boolean {
  return matches([...pattern], [...name], '*', (wanted, letter) => wanted === '?' || wanted === letter)
}

/** Matches items against a pattern in which `any` matches any number of items. Extends the last `any` on a mismatch. */
function matches(
  pattern: readonly string[],
  items: readonly string[],
  any: string,
  fits: (wanted: string, item: string) => boolean,
): boolean {
  let at = 0
  let lastAny = -1
  let taken = 0
  for (let index = 0; index < items.length;) {
    if (pattern[at] === any) {
      lastAny = at++
      taken = index
    } else if (at < pattern.length && fits(pattern[at]!, items[index]!)) {
      at++
      index++
    } else if (lastAny >= 0) {
      at = lastAny + 1
      index = ++taken
    } else return false
  }
  while (pattern[at] === any) at++
  return at === pattern.length
}

function expandBraces(pattern: string): string[] {
  const done: string[] = []
  for (let open = [pattern]; open.length > 0;) {
    if (open.length + done.length > MAX_ALTERNATIVES) throw new Error(`通配模式的花括号组合过多：${pattern}`)
    const text = open.shift()!
    const group = BRACES.exec(text)
    if (!group) done.push(text)
    else {
      const after = text.slice(group.index + group[0].length)
      open = [...group[1]!.split(',').map((choice) => text.slice(0, group.index) + choice + after), ...open]
    }
  }
  return done
}
