import { globMatcher, isGlob } from '../../../text/glob'
import type { PathTest } from '../folderWalk'

/** By name, with `*` and `?` or as any part of it; a pattern with "/" is held against the whole relative path. */
export function nameTest(pattern: string): PathTest {
  if (isGlob(pattern)) return globMatcher(pattern)
  const part = pattern.trim().toLowerCase().replace(/^\.\//, '')
  return (path) => {
    const subject = part.includes('/') ? path : path.slice(path.lastIndexOf('/') + 1)
    return subject.toLowerCase().includes(part)
  }
}
