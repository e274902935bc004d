import { foldersAbove } from './bytePaths'
import { appendToLog, readLog, replaceLog, type Entry, type LogLine, type Mark } from './snapshotLog'

interface Version {
  /** The last snapshot before this version; 0 if there was none. */
  after: number
  entry: Entry | null
}

/** Records the state of each path of a folder at each snapshot. */
export class SnapshotHistory {
  /** Oldest first. */
  marks: Mark[] = []
  private readonly versions = new Map<string, Version[]>()
  private unsaved: LogLine[] = []

  constructor(private readonly file: string) {
    for (const line of readLog(file)) {
      if (Array.isArray(line)) this.note(...line)
      else this.marks.push(line)
    }
  }

  get paths(): Iterable<string> {
    return this.versions.keys()
  }

  get last(): number {
    return this.marks.at(-1)?.snapshot ?? 0
  }

  latest(path: string): Entry | null {
    return this.versions.get(path)?.at(-1)?.entry ?? null
  }

  at(path: string, snapshot: number): Entry | null {
    return this.versions.get(path)?.findLast(({ after }) => after < snapshot)?.entry ?? null
  }

  hasChangedSince(path: string, snapshot: number): boolean {
    return (this.versions.get(path)?.at(-1)?.after ?? 0) >= snapshot
  }

  record(path: string, entry: Entry | null): void {
    if (JSON.stringify(this.latest(path)) === JSON.stringify(entry)) return
    this.note(path, entry)
    this.unsaved.push([path, entry])
  }

  mark(only: string[] | undefined): Mark {
    const mark = { snapshot: Math.max(Date.now(), this.last + 1), ...(only && { only }) }
    this.marks.push(mark)
    this.unsaved.push(mark)
    return mark
  }

  /** Appends new lines to the log. If the disk is full, the next call writes them too. */
  save(): void {
    if (this.unsaved.length === 0) return
    appendToLog(this.file, this.unsaved)
    this.unsaved = []
  }

  /** Deletes all snapshots up to a time. Returns true if `rewrite` must be called to shorten the log too. */
  forget(until: number): boolean {
    const kept = this.marks.filter(({ snapshot }) => snapshot > until)
    if (kept.length === this.marks.length) return false
    this.marks = kept
    const first = kept[0]?.snapshot ?? Infinity
    for (const [path, versions] of this.versions) {
      const seen = versions.filter((_, at) => (versions[at + 1]?.after ?? Infinity) >= first)
      const isGone = seen.length === 1 && (seen[0]?.entry === null || this.isInClosedFolder(path, first))
      if (isGone) this.versions.delete(path)
      else this.versions.set(path, seen)
    }
    return true
  }

  rewrite(): void {
    replaceLog(this.file, this.lines())
    this.unsaved = []
  }

  /** Whether the content of a parent folder was not recorded in a snapshot. */
  isInClosedFolder(path: string, snapshot: number): boolean {
    return foldersAbove(path).some((folder) => isClosed(this.at(folder, snapshot)))
  }

  /** Returns the names of the copies that belong to any snapshot since a time. */
  copies(since = 0): string[] {
    return [...this.versions.values()].flatMap((versions) =>
      versions.flatMap(({ entry }, at) => {
        const isSeen = (versions[at + 1]?.after ?? this.last) >= since
        return isSeen && entry && 'size' in entry && entry.copy !== undefined ? entry.copy : []
      }),
    )
  }

  private note(path: string, entry: Entry | null): void {
    const version = { after: this.last, entry }
    const versions = this.versions.get(path)
    if (!versions) this.versions.set(path, [version])
    else if (versions.at(-1)?.after === this.last) versions.splice(-1, 1, version)
    else versions.push(version)
  }

  private lines(): LogLine[] {
    const notes = [...this.versions].flatMap(([path, versions]) =>
      versions.map(({ after, entry }) => ({ place: after + 0.5, line: [path, entry] as LogLine })),
    )
    const marks = this.marks.map((mark) => ({ place: mark.snapshot, line: mark }))
    return [...notes, ...marks].toSorted((a, b) => a.place - b.place).map(({ line }) => line)
  }
}

export function isClosed(entry: Entry | null): boolean {
  return entry !== null && 'closed' in entry
}
