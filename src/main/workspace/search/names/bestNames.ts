import { fuzzyMatch, fuzzyScore } from '../../../../shared/fuzzyMatch'

const MOST_SHOWN = 80

export interface NamedFile {
  path: string
  /** The indexes of the matched characters in the file's name. */
  positions: number[]
}

/**
 * Returns the files whose names match a query best. If there are few, files whose whole paths match follow. Without a
 * query, returns the first files.
 */
export function bestNames(paths: string[], query: string): NamedFile[] {
  if (!query) return paths.slice(0, MOST_SHOWN).map((path) => ({ path, positions: [] }))
  const named = bestOf(paths, query, (path) => path.slice(path.lastIndexOf('/') + 1))
  if (named.length === MOST_SHOWN) return named
  const known = new Set(named.map(({ path }) => path))
  const placed = bestOf(paths, query, (path) => path)
    .filter(({ path }) => !known.has(path))
    .map(({ path }) => ({ path, positions: [] }))
  return [...named, ...placed].slice(0, MOST_SHOWN)
}

function bestOf(paths: string[], query: string, textOf: (path: string) => string): NamedFile[] {
  let best: (NamedFile & { score: number })[] = []
  let least = -Infinity
  const sift = () => {
    best = best.sort((a, b) => b.score - a.score).slice(0, MOST_SHOWN)
    if (best.length === MOST_SHOWN) least = best.at(-1)!.score
  }
  for (const path of paths) {
    const text = textOf(path)
    const positions = fuzzyMatch(text, query)
    const score = positions ? fuzzyScore(text, query, positions) : -Infinity
    if (!positions || score <= least) continue
    best.push({ path, positions, score })
    if (best.length === 10 * MOST_SHOWN) sift()
  }
  sift()
  return best.map(({ path, positions }) => ({ path, positions }))
}
