import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { isRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { entryPathOf, isNamedInside, realPathOf } from '../../base/files/paths'
import { hasHiddenChanges } from '../snapshots/hasHiddenChanges'
import type { Change as FoundChange, Snapshot } from '../snapshots/snapshot'
import type { SnapshotStore } from '../snapshots/SnapshotStore'
import type { Change } from './ChangeLog'
import { type CommandChange, getBackupService } from './FileBackupService'

/** Identifies the tool call that runs a command. */
export interface TrackedCall {
  taskId: string
  toolName: string
  toolCallId: string
}

interface Place extends TrackedCall {
  folders: string[]
  /** The files and folders that the command line names. In a very large folder, only these are recorded. */
  named: string[]
  /** The files and folders that the command line deletes. */
  deleted?: string[]
  /** Whether the command line shows that it can't change any other existing files. */
  changesOnlyNamed?: boolean
}

/** All data needed to find out what a command has changed, even after the program was killed. */
interface RunningCommand extends Place {
  begun: number
  snapshot: Snapshot
}

export interface TrackedChange {
  path: string
  kind: FoundChange['kind']
  movedFrom?: string
  /** Undefined if no copy could be kept; then the change can't be undone. */
  backupId?: string
  isFolder?: true
  /** The size of the copy that is kept of a deleted file. */
  heldBytes?: number
  /** Made after the program was killed, possibly by the user. */
  isLater?: true
  /** Possibly made by a command of another task that ran at the same time. */
  isShared?: true
  /** Made by another program while the command ran. */
  isForeign?: true
}

export interface TrackedChanges {
  changes: TrackedChange[]
  /** Messages for the user about changes that may not be undoable. */
  problems: string[]
  /**
   * Whether these are all changes. False if the folder is too large to see every change, or if packages or build
   * results have changed.
   */
  isAll: boolean
}

const noSnapshot: Snapshot = { folders: [], isWhole: false, problems: [] }
const heartbeatMs = 1000
const pruneEveryMs = 3_600_000
/** Changes this soon after the program was killed still count as the command's. */
const graceMs = 5000

/**
 * Records what commands, code and external tools change in files, so that it can be undone like a tool's own change.
 */
export class ChangeTracker {
  private readonly running = new Map<string, RunningCommand>()
  private heartbeat: NodeJS.Timeout | undefined
  private isClosing = false

  constructor(
    private readonly snapshots: SnapshotStore,
    /** A folder with a file for each running command. These files remain if the program is killed. */
    private readonly notes: string,
  ) {}

  /** Takes a first snapshot early: it is slow, and the first command would have to wait for it. */
  prepare(folders: string[]): void {
    void this.snapshots.prepare(folders)
  }

  /** Called when the program exits. The page may miss further changes, so the next start reports them again. */
  close(): void {
    this.isClosing = true
  }

  /**
   * Copies what is at these paths if possible. Returns for each path the files in it that couldn't be restored, relative
   * to it. An empty text is the path itself.
   */
  findUnkept(folders: readonly string[], paths: readonly string[]): Promise<string[][]> {
    return this.snapshots.findUnkept(folders, paths)
  }

  /** Frees disk space: deletes the copies of these changes, which can't be undone afterwards. */
  async release(backupIds: readonly string[]): Promise<void> {
    await this.snapshots.release(await getBackupService().release(backupIds))
  }

  /**
   * Starts to track a command; called before it runs. The returned function is called after the command and returns
   * its changes. Their `forget` is called once the page has received them.
   */
  async begin(place: Place): Promise<() => Promise<TrackedChanges & { forget(): Promise<void> }>> {
    const begun = Date.now()
    const note = join(this.notes, `${begun}-${randomBytes(4).toString('hex')}.json`)
    // A file may be named by a link to it.
    const named = [...new Set(place.named.flatMap((path) => [entryPathOf(path), realPathOf(path)]))]
    const command: RunningCommand = { ...place, named, begun, snapshot: noSnapshot }
    this.running.set(note, command) // before the snapshot, so that nothing deletes its copies
    command.snapshot = await this.snapshots.take(place.folders, {
      onlyPaths: place.named,
      deleted: place.deleted,
    })
    // Without the note, the command can still run, for example if the disk is full or read-only.
    await mkdir(this.notes, { recursive: true })
      .then(() => writeFile(note, JSON.stringify(command), { mode: 0o600 }))
      .catch(warn)
    await this.snapshots.flush([note, this.notes])
    this.heartbeat ??= setInterval(() => this.touchNotes(), heartbeatMs).unref()
    return async () => {
      const changes = await this.changesOf(command)
      this.running.delete(note)
      changes.problems.push(...(await this.makeRoom()))
      if (this.running.size === 0) this.heartbeat = void clearInterval(this.heartbeat)
      void this.snapshots.flush() // so that the next command needn't wait for it
      return {
        ...changes,
        forget: async () => {
          if (this.isClosing) return
          await getBackupService().flush().catch(warn) // until then, the note is needed after a power failure
          await rm(note, { force: true }).catch(warn)
        },
      }
    }
  }

  /** Reports the changes of commands that ran when the program was killed. None of them may still be running. */
  async recover(report: (call: TrackedCall, changes: TrackedChanges) => Promise<void>): Promise<void> {
    for (const name of await readdir(this.notes).catch(() => [])) {
      const note = join(this.notes, name)
      if (this.running.has(note)) continue
      const command = await readFile(note, 'utf8').then(readCommand, () => undefined)
      const { mtimeMs: lastAlive } = await stat(note)
      if (command) await report(command, await this.changesOf(command, lastAlive + graceMs))
      await rm(note, { force: true })
    }
  }

  /** Deletes old copies now and at intervals. Called after `recover`, which may need them. */
  startPruning(): void {
    const prune = () => void this.prune().catch(warn)
    prune()
    setInterval(prune, pruneEveryMs).unref()
  }

  /** Returns the files of which some changes can no longer be undone, because there wasn't enough space. */
  async prune(): Promise<string[]> {
    const backups = getBackupService()
    const running = Math.min(...[...this.running.values()].map(({ begun }) => begun))
    const since = Math.min(Date.now() - pruneEveryMs, running)
    const needed = await backups.dropOld()
    const deleted = await this.snapshots.prune({ needed, middle: backups.middleCopies(), since, running })
    return deleted.length > 0 ? backups.filesWith(deleted) : []
  }

  /** Deletes copies if they take too much space. Returns a message about what can no longer be undone. */
  private async makeRoom(): Promise<string[]> {
    if (!(await this.snapshots.isFull().catch(() => false))) return []
    const files = await this.prune()
    const names = files.slice(0, 3).map((path) => basename(path))
    const more = files.length > names.length ? ` 等 ${files.length} 个文件` : ''
    return files.length > 0
      ? [`为了腾出空间，删除了一部分撤销用的副本：${names.join('、')}${more}有改动不能再单独撤销`]
      : []
  }

  private touchNotes(): void {
    const now = new Date()
    for (const note of this.running.keys()) utimes(note, now, now).catch(() => {}) // the command has just ended
  }

  private async changesOf(command: RunningCommand, until = Infinity): Promise<TrackedChanges> {
    const problems = [...command.snapshot.problems]
    try {
      const found = await this.snapshots.changesSince(command.snapshot)
      // The page can't show such a name, so the user couldn't select the file.
      const named = found.flatMap((change) => (hasName(change) ? [change] : []))
      if (named.length < found.length)
        problems.push(`有 ${found.length - named.length} 个文件的名称无法识别，改动不能撤销`)
      const own = named.filter(({ path }) => !this.isOnlyNamedByOthers(path, command)).toSorted(byPath)
      const changes = await this.record(own, command, until)
      // If any changes are known, it isn't worth the time to look for others.
      const hasMore = changes.length === 0 && (await hasHiddenChanges(command.folders, command.begun))
      return { changes, problems, isAll: command.snapshot.isWhole && !hasMore }
    } catch (error) {
      problems.push(`无法记下命令改动了什么：${messageOf(error)}`)
      return { changes: [], problems, isAll: false }
    }
  }

  private async record(
    found: readonly NamedChange[],
    command: RunningCommand,
    until: number,
  ): Promise<TrackedChange[]> {
    const kept = found.filter(isRestorable)
    const recorded = new Map<string, Change>()
    for (const change of await getBackupService().record(kept, {
      ...command,
      isCutOff: until < Infinity,
    }))
      if (!change.isSide) recorded.set(change.path, change)
    const others = this.commandsOfOtherTasks(command)
    return found.flatMap((change): TrackedChange | [] => {
      const { path, kind, from, after, isSide } = change
      const record = recorded.get(path)
      if (isSide || (isRestorable(change) && !record)) return []
      const isFolder = [change.before, after].some((there) => there && 'isFolder' in there)
      const changed = after && 'changed' in after ? after.changed : 0
      return {
        ...{ path, kind },
        ...(from && { movedFrom: from.path }),
        ...(record && { backupId: record.id }),
        ...(isFolder && { isFolder: true }),
        ...(record && kind === 'deleted' && { heldBytes: record.before?.size ?? 0 }),
        ...(changed > until && { isLater: true }),
        ...(command.changesOnlyNamed && kind !== 'added' && !isNamedBy(command, path) && { isForeign: true }),
        ...(others.some((other) => isNamedBy(other, path) || !isNamedBy(command, path)) && {
          isShared: true,
        }),
      }
    })
  }

  /** Whether only another task's running command names the path. */
  private isOnlyNamedByOthers(path: string, command: RunningCommand): boolean {
    return (
      !isNamedBy(command, path) && this.commandsOfOtherTasks(command).some((other) => isNamedBy(other, path))
    )
  }

  private commandsOfOtherTasks({ taskId }: RunningCommand): RunningCommand[] {
    return [...this.running.values()].filter((other) => other.taskId !== taskId)
  }
}

type NamedChange = FoundChange & CommandChange

const byPath = (a: NamedChange, b: NamedChange) => (a.path < b.path ? -1 : 1)

function hasName(change: FoundChange): change is NamedChange {
  return typeof change.path === 'string' && typeof (change.from?.path ?? '') === 'string'
}

/** Whether there is a former state that can be restored. */
function isRestorable({ kind, before }: FoundChange): boolean {
  if (kind === 'added' || kind === 'moved') return true
  return before !== undefined && ('link' in before || 'isFolder' in before || before.copy !== undefined)
}

function isNamedBy({ named }: RunningCommand, path: string): boolean {
  return named.some((name) => isNamedInside(name, path))
}

function readCommand(text: string): RunningCommand | undefined {
  const command: unknown = JSON.parse(text)
  return isRecord(command) && isRecord(command.snapshot) ? (command as unknown as RunningCommand) : undefined
}

const warn = (error: unknown) => console.warn('[ChangeTracker] 无法记录命令的改动:', error)
