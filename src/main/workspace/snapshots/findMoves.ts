import { basename } from 'node:path'
import { identityOf } from './fileState'
import type { Change } from './snapshot'
import type { FileEntry, LinkEntry } from './snapshotLog'

export type Content = FileEntry | LinkEntry

/** The state of a path before and after. */
export interface Difference {
  path: string
  before?: Content
  after?: Content
  /** The file's content is the same, and only its modification time has changed. */
  isSide?: true
}

interface Found extends Difference {
  kind: Change['kind']
  /** The former path of a moved file, and its state there. */
  source?: { path: string; before: FileEntry }
}

type Moved = Map<Difference, Difference>

/** Finds out which files were moved. Each looks like a deleted file and a new one. */
export function findMoves(differences: readonly Difference[]): Found[] {
  const sources: Moved = new Map()
  findRenamed(differences, sources)
  findMovedToOtherDisk(differences, sources)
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
    gone.delete(now!) // if the file now has several names, only one of them counts as moved
  }
}

function identity(content: Content | undefined): string | undefined {
  return content && 'size' in content ? identityOf(content) : undefined
}

/** Finds files that were moved to another disk: they were copied with name and modification time, and then deleted. */
function findMovedToOtherDisk(differences: readonly Difference[], sources: Moved): void {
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
    const [source] = found.toSorted((a, b) => commonEndLength(b, difference) - commonEndLength(a, difference))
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

/** Returns the length of the common end of two paths, to match files of the same name that moved with their folders. */
function commonEndLength({ path: one }: Difference, { path: other }: Difference): number {
  let length = 0
  while (length < one.length && one.at(-1 - length) === other.at(-1 - length)) length++
  return length
}
