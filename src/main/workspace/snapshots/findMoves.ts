import { basename } from 'node:path'
import { identityOf } from './fileState'
import type { Change } from './snapshot'
import type { FileEntry, LinkEntry } from './snapshotLog'

export type Content = FileEntry | LinkEntry

/** What lay at a path before and after. */
export interface Difference {
  path: string
  before?: Content
  after?: Content
  /** The file holds what it held, and was only touched or written again. */
  isSide?: true
}

interface Found extends Difference {
  kind: Change['kind']
  /** Where a moved file lay, and what it was there. */
  source?: { path: string; before: FileEntry }
}

type Moved = Map<Difference, Difference>

/** Tells moved files from those that were deleted and made: the same file lies elsewhere, and its old place is another's. */
export function findMoves(differences: readonly Difference[]): Found[] {
  const sources: Moved = new Map()
  findRenamed(differences, sources)
  findCarriedOver(differences, sources)
  const movedAway = new Set(sources.values())
  return differences.flatMap((difference): Found | [] => {
    const { path, after } = difference
    const before = movedAway.has(difference) ? undefined : difference.before
    const source = sources.get(difference)
    if (source) {
      const from = { path: source.path, before: source.before as FileEntry }
      return { path, kind: 'moved', source: from, before, after }
    }
    if (!before && !after) return []
    if (before && after) return { ...difference, kind: 'modified' }
    return { path, kind: before ? 'deleted' : 'added', before, after }
  })
}

function findRenamed(differences: readonly Difference[], sources: Moved): void {
  const gone = new Map<string, Difference>()
  for (const difference of differences) {
    const was = identity(difference.before)
    if (was !== undefined && was !== identity(difference.after)) gone.set(was, difference)
  }
  for (const difference of differences) {
    const now = identity(difference.after)
    const source = now === undefined ? undefined : gone.get(now)
    if (!source || source === difference) continue
    sources.set(difference, source)
    gone.delete(now!) // of several names for one file, one is the moved one
  }
}

function identity(content: Content | undefined): string | undefined {
  return content && 'size' in content ? identityOf(content) : undefined
}

/** On its way to another disk a file is copied, with its name and date, and then deleted. */
function findCarriedOver(differences: readonly Difference[], sources: Moved): void {
  const movedAway = new Set(sources.values())
  const gone = new Map<string, Difference[]>()
  for (const difference of differences) {
    if (difference.after || movedAway.has(difference)) continue
    const key = nameAndSize(difference.path, difference.before)
    if (key === undefined) continue
    if (gone.has(key)) gone.get(key)!.push(difference)
    else gone.set(key, [difference])
  }
  for (const difference of differences) {
    const key = sources.has(difference) ? undefined : nameAndSize(difference.path, difference.after)
    const found = (key === undefined ? [] : (gone.get(key) ?? [])).filter(({ before }) =>
      isCopy(before as FileEntry, difference.after as FileEntry),
    )
    const [source] = found.toSorted((a, b) => endAlike(b, difference) - endAlike(a, difference))
    if (!source) continue
    sources.set(difference, source)
    const others = gone.get(key!)!
    others.splice(others.indexOf(source), 1)
  }
}

function nameAndSize(path: string, content: Content | undefined): string | undefined {
  return content && 'size' in content ? `${basename(path)}/${content.size}` : undefined
}

/** Some disks store times in steps of two seconds. */
const coarsestTickMs = 2000

function isCopy(before: FileEntry, after: FileEntry): boolean {
  if (Math.abs(before.modified - after.modified) >= coarsestTickMs) return false
  return before.copy === undefined || after.copy === undefined || before.copy === after.copy
}

/** Files of one name are told apart by the folders that moved along with them. */
function endAlike({ path: one }: Difference, { path: other }: Difference): number {
  let length = 0
  while (length < one.length && one.at(-1 - length) === other.at(-1 - length)) length++
  return length
}
