import { identityOf } from './fileState'
import type { Change } from './snapshot'
import type { FileEntry, LinkEntry } from './snapshotLog'

export type Content = FileEntry | LinkEntry

/** What lay at a path before and after. */
export interface Difference {
  path: string
  before?: Content
  after?: Content
}

interface Found extends Difference {
  kind: Change['kind']
  from?: string
}

/** Tells moved files from those that were deleted and made: the same file lies elsewhere, and its old place is another's. */
export function findMoves(differences: readonly Difference[]): Found[] {
  const gone = new Map<string, Difference>()
  for (const difference of differences) {
    const { before, after } = difference
    const was = identity(before)
    if (was !== undefined && was !== identity(after)) gone.set(was, difference)
  }
  const sources = new Map<Difference, Difference>()
  for (const difference of differences) {
    const now = identity(difference.after)
    const source = now === undefined ? undefined : gone.get(now)
    if (!source || source === difference) continue
    sources.set(difference, source)
    gone.delete(now!) // of several names for one file, one is the moved one
  }
  const movedAway = new Set(sources.values())
  return differences.flatMap((difference): Found | [] => {
    const { path, after } = difference
    const before = movedAway.has(difference) ? undefined : difference.before
    const from = sources.get(difference)?.path
    if (from !== undefined) return { path, kind: 'moved', from, before, after }
    if (!before && !after) return []
    return { path, kind: before ? (after ? 'modified' : 'deleted') : 'added', before, after }
  })
}

function identity(content: Content | undefined): string | undefined {
  return content && 'size' in content ? identityOf(content) : undefined
}
