import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '../../../shared/result'
import { RequestWorker } from '../../base/processes/RequestWorker'
import type { FilePath } from './bytePaths'
import type { Change, Kept, Snapshot } from './snapshot'
import type { Needs } from './SnapshotFolders'
import type { SnapshotRequest } from './snapshots.worker'

/** Enough for any folder, unless its files change all the time. */
const mostSteps = 80
const quietMs = 1500
const closed = new Error('程序正在退出')

/**
 * Takes snapshots of folders, so that everything a command changes in them can be found and undone. The work is done
 * in a worker, one request after another.
 */
export class SnapshotStore {
  private readonly worker: RequestWorker
  /** The time of the last request that a command waits for. */
  private lastUsed = 0
  private timesClosed = 0

  /** `folder` must be directly inside the program's own data folder. */
  constructor(folder: string) {
    this.worker = new RequestWorker('snapshots', folder)
  }

  /**
   * Takes a snapshot. Never fails: what can't be kept is listed in the snapshot's `problems`. In a folder that is too
   * large, only `onlyPaths` are recorded. Build results are only kept if they are among the entries to be `deleted`.
   */
  async take(
    folders: readonly string[],
    { onlyPaths = [], deleted = [] }: { onlyPaths?: readonly string[]; deleted?: readonly string[] } = {},
  ): Promise<Snapshot> {
    try {
      return await this.ask<Snapshot>({ kind: 'take', folders, named: onlyPaths, deleted })
    } catch (error) {
      return { folders: [], isWhole: false, problems: [`没有留下快照，改动无法撤销：${messageOf(error)}`] }
    }
  }

  /** Copies the folders before the first command needs that. Large ones are copied in steps while no command begins. */
  async prepare(folders: readonly string[]): Promise<void> {
    await this.take(folders)
    await this.flush()
    const { timesClosed } = this
    for (let step = 0; step < mostSteps; step++) {
      while (Date.now() - this.lastUsed < quietMs) await wait(quietMs / 4, undefined, { ref: false })
      if (this.timesClosed > timesClosed) return
      if (!(await this.ask<boolean>({ kind: 'copyMore', folders }).catch(() => false))) return
    }
  }

  /**
   * Writes all snapshots to the disk, together with other files of the program, so that they survive a power failure.
   */
  async flush(files: readonly string[] = []): Promise<void> {
    await this.ask({ kind: 'flush', files }).catch((error: unknown) => {
      if (error !== closed) console.warn('[Snapshots] 无法把副本写到磁盘:', error)
    })
  }

  /**
   * Copies what is at these paths if possible. Returns for each path the files in it that have no copy, relative to it.
   * An empty text is the path itself.
   */
  async findUnkept(folders: readonly string[], paths: readonly string[]): Promise<string[][]> {
    if (paths.length === 0) return []
    return this.ask<string[][]>({ kind: 'unkept', folders, paths }).catch(() => paths.map(() => ['']))
  }

  /** Returns all changes since a snapshot, whoever made them. Fails if the snapshot was deleted. */
  async changesSince(since: Snapshot): Promise<Change[]> {
    if (since.folders.length === 0) return []
    return (await this.ask<Change[]>({ kind: 'changes', since })).map(afterTransfer)
  }

  async release(copies: readonly string[]): Promise<void> {
    await this.ask({ kind: 'release', copies })
  }

  /** Whether the copies take too much space. Then `prune` must be called. */
  isFull(): Promise<boolean> {
    return this.ask({ kind: 'isFull' })
  }

  /** Deletes what is too old or too large. Returns the names of the deleted copies that an undo needs. */
  async prune(needs: Needs): Promise<string[]> {
    try {
      return await this.ask({ kind: 'prune', needs })
    } catch (error) {
      if (error !== closed) console.warn('[Snapshots] 无法清理旧的副本:', error)
      return []
    }
  }

  /** Stops all work in progress. The store can still be used afterwards. */
  close(): void {
    this.timesClosed++
    this.worker.close(closed)
  }

  private ask<Answer>(request: SnapshotRequest): Promise<Answer> {
    if (request.kind !== 'copyMore') this.lastUsed = Date.now()
    return this.worker.ask(request)
  }
}

/** Converts byte arrays back to buffers, because a message from a worker loses the type. */
function afterTransfer({ path, from, before, after, ...change }: Change): Change {
  const pathOf = (path: FilePath) => (typeof path === 'string' ? path : Buffer.from(path))
  const kept = (there: Kept | undefined) => (there && 'link' in there ? { link: pathOf(there.link) } : there)
  const moved = from && { from: { ...from, path: pathOf(from.path) } }
  return { ...change, ...moved, path: pathOf(path), before: kept(before), after: kept(after) }
}
