import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { isNamedInside } from '../../base/files/paths'
import type { Change as FoundChange, Snapshot } from '../snapshots/snapshot'
import type { SnapshotStore } from '../snapshots/SnapshotStore'
import type { Change } from './ChangeLog'
import { type CommandChange, getBackupService } from './FileBackupService'

/** The call of a tool that runs a command, as the page knows it. */
export interface TrackedCall {
  taskId: string
  toolName: string
  toolCallId: string
}

interface Place extends TrackedCall {
  folders: string[]
  /** The files and folders that the command names: of a very large folder only these are kept. */
  named: string[]
}

/** All that it takes to find out later what a command has changed, also after the program was killed. */
interface RunningCommand extends Place {
  begun: number
  snapshot: Snapshot
}

export interface TrackedChange {
  path: string
  kind: FoundChange['kind']
  movedFrom?: string
  /** Absent where nothing could be kept: then it can't be undone. */
  backupId?: string
  isFolder?: true
  /** How much of a deleted file is still held for its undo. */
  heldBytes?: number
  /** It was made after the program had been killed, perhaps by the user. */
  isLater?: true
  /** Another task's command was running too, and may have made it. */
  isShared?: true
}

export interface TrackedChanges {
  changes: TrackedChange[]
  /** For the user: why some changes may not be undone. */
  problems: string[]
}

const aliveEveryMs = 1000
const prunedEveryMs = 3_600_000
/** What changes so soon after the program has died is still the command's. */
const soonMs = 5000

/** Takes what commands, code and foreign tools change into the history, as if a tool had written it. */
export class ChangeTracker {
  private readonly running = new Map<string, RunningCommand>()
  private heartbeat: NodeJS.Timeout | undefined
  private isClosing = false

  constructor(
    private readonly snapshots: SnapshotStore,
    /** A note lies here for each running command; it outlives a program that is killed. */
    private readonly notes: string,
  ) {}

  /** The first look at a folder takes a while: begun early, no command waits for it. */
  prepare(folders: string[]): void {
    void this.snapshots.take(folders)
  }

  /** The program ends: whether the page hears of a change from now on is unsure, so the next start tells it again. */
  close(): void {
    this.isClosing = true
  }

  /** Whether all that lies in these folders now can be brought back. */
  async keeps(folders: string[]): Promise<boolean> {
    return (await this.snapshots.take(folders)).isWhole
  }

  /** Makes room at once: what these changes have deleted is gone for good. */
  async release(backupIds: readonly string[]): Promise<void> {
    await this.snapshots.release(await getBackupService().release(backupIds))
  }

  /** To be called before the command; the function that it returns, after it, and `forget` once the page was told. */
  async begin(place: Place): Promise<() => Promise<TrackedChanges & { forget(): Promise<void> }>> {
    const begun = Date.now()
    const snapshot = await this.snapshots.take(place.folders, { onlyPaths: place.named })
    const command = { ...place, begun, snapshot }
    const note = join(this.notes, `${begun}-${randomBytes(4).toString('hex')}.json`)
    await mkdir(this.notes, { recursive: true })
    await writeFile(note, JSON.stringify(command), { mode: 0o600 }).catch(warn) // a full disk
    this.running.set(note, command)
    this.heartbeat ??= setInterval(() => this.noteAlive(), aliveEveryMs).unref()
    return async () => {
      const changes = await this.changesOf(command)
      this.running.delete(note)
      if (this.running.size === 0) this.heartbeat = void clearInterval(this.heartbeat)
      return {
        ...changes,
        forget: async () => void (this.isClosing || (await rm(note, { force: true }).catch(warn))),
      }
    }
  }

  /** What commands have changed that the end of the program has cut off. Nothing of them may run any more. */
  async recover(tell: (call: TrackedCall, changes: TrackedChanges) => Promise<void>): Promise<void> {
    for (const name of await readdir(this.notes).catch(() => [])) {
      const note = join(this.notes, name)
      if (this.running.has(note)) continue
      const command = await readFile(note, 'utf8').then(readCommand, () => undefined)
      const { mtimeMs: lastAlive } = await stat(note)
      if (command) await tell(command, await this.changesOf(command, lastAlive + soonMs))
      await rm(note, { force: true })
    }
  }

  /** Drops old copies now and from time to time. To be called after `recover`, which may need them. */
  startPruning(): void {
    const prune = () => void this.prune().catch(warn)
    prune()
    setInterval(prune, prunedEveryMs).unref()
  }

  async prune(): Promise<void> {
    const begun = [...this.running.values()].map(({ begun }) => begun)
    const since = Math.min(Date.now() - prunedEveryMs, ...begun)
    await this.snapshots.prune({ needed: await getBackupService().dropOld(), since })
  }

  private noteAlive(): void {
    const now = new Date()
    for (const note of this.running.keys()) utimes(note, now, now).catch(() => {}) // it has just ended
  }

  private async changesOf(command: RunningCommand, until = Infinity): Promise<TrackedChanges> {
    const problems = [...command.snapshot.problems]
    try {
      const found = await this.snapshots.changesSince(command.snapshot)
      // No text names such a file, so nobody could choose it.
      const named = found.flatMap((change) => (hasName(change) ? [change] : []))
      if (named.length < found.length)
        problems.push(`有 ${found.length - named.length} 个文件的名称无法识别，改动不能撤销`)
      const own = named.filter(({ path }) => !this.isOthers(path, command)).toSorted(byPath)
      return { changes: await this.record(own, command, until), problems }
    } catch (error) {
      return { changes: [], problems: [...problems, `无法记下命令改动了什么：${messageOf(error)}`] }
    }
  }

  private async record(
    found: readonly NamedChange[],
    command: RunningCommand,
    until: number,
  ): Promise<TrackedChange[]> {
    const kept = found.filter(isKept)
    const recorded = new Map<string, Change>()
    for (const change of await getBackupService().record(kept, {
      ...command,
      isCutOff: until < Infinity,
    }))
      if (!change.isSide) recorded.set(change.path, change)
    const others = this.othersThan(command)
    return found.flatMap((change): TrackedChange | [] => {
      const { path, kind, from, after, isSide } = change
      const record = recorded.get(path)
      if (isSide || (isKept(change) && !record)) return []
      const isFolder = [change.before, after].some((there) => there && 'isFolder' in there)
      const changed = after && 'changed' in after ? after.changed : 0
      return {
        ...{ path, kind },
        ...(from && { movedFrom: from.path }),
        ...(record && { backupId: record.id }),
        ...(isFolder && { isFolder: true }),
        ...(record && kind === 'deleted' && { heldBytes: record.before?.size ?? 0 }),
        ...(changed > until && { isLater: true }),
        ...(others.some((other) => isNamedBy(other, path) || !isNamedBy(command, path)) && {
          isShared: true,
        }),
      }
    })
  }

  /** Whether only another task's running command names the path. */
  private isOthers(path: string, command: RunningCommand): boolean {
    return !isNamedBy(command, path) && this.othersThan(command).some((other) => isNamedBy(other, path))
  }

  private othersThan({ taskId }: RunningCommand): RunningCommand[] {
    return [...this.running.values()].filter((other) => other.taskId !== taskId)
  }
}

type NamedChange = FoundChange & CommandChange

const byPath = (a: NamedChange, b: NamedChange) => (a.path < b.path ? -1 : 1)

function hasName(change: FoundChange): change is NamedChange {
  return typeof change.path === 'string' && typeof (change.from?.path ?? '') === 'string'
}

/** Whether there is something to go back to. */
function isKept({ kind, before }: FoundChange): boolean {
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
