import type { Worker } from 'node:worker_threads'
import { messageOf } from '../../../shared/result'
import { startWorker } from '../../base/processes/startWorker'
import type { FilePath } from './bytePaths'
import type { Change, Kept, Snapshot } from './snapshot'
import type { Needs } from './SnapshotFolders'
import type { SnapshotResponse, SnapshotRequest } from './snapshots.worker'

const idleLimitMs = 300_000
const closed = new Error('程序正在退出')

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

/**
 * Takes snapshots of folders, so that everything a command changes in them can be found and undone. The work is done
 * in a worker, one request after another.
 */
export class SnapshotStore {
  private worker: Worker | undefined
  private readonly waiting = new Map<number, Waiting>()
  private lastId = 0
  private idleTimer: NodeJS.Timeout | undefined

  /** `folder` must be directly inside the program's own data folder. */
  constructor(private readonly folder: string) {}

  /**
   * Takes a snapshot. Never fails: what can't be kept is listed in the snapshot's `problems`. In a folder that is too
   * large, only `onlyPaths` are recorded.
   */
  async take(
    folders: readonly string[],
    { onlyPaths = [] }: { onlyPaths?: readonly string[] } = {},
  ): Promise<Snapshot> {
    try {
      return (await this.ask({ kind: 'take', folders, named: onlyPaths })) as Snapshot
    } catch (error) {
      return { folders: [], isWhole: false, problems: [`没有留下快照，改动无法撤销：${messageOf(error)}`] }
    }
  }

  /** Returns all changes since a snapshot, whoever made them. Fails if the snapshot was deleted. */
  async changesSince(since: Snapshot): Promise<Change[]> {
    if (since.folders.length === 0) return []
    return ((await this.ask({ kind: 'changes', since })) as Change[]).map(afterTransfer)
  }

  async release(copies: readonly string[]): Promise<void> {
    await this.ask({ kind: 'release', copies })
  }

  async prune(needs: Needs): Promise<void> {
    await this.ask({ kind: 'prune', needs }).catch((error: unknown) => {
      if (error !== closed) console.warn('[Snapshots] 无法清理旧的副本:', error)
    })
  }

  /** Stops all work in progress. The store can still be used afterwards. */
  close(): void {
    clearTimeout(this.idleTimer)
    void this.worker?.terminate()
    this.end(closed)
  }

  private ask(order: SnapshotRequest): Promise<unknown> {
    clearTimeout(this.idleTimer)
    this.worker ??= this.start()
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject })
      this.worker!.postMessage({ id, order })
    })
  }

  private start(): Worker {
    const worker = startWorker('snapshots', this.folder)
    worker.unref()
    worker.on('message', ({ id, answer }: { id: number; answer: SnapshotResponse }) => {
      const waiting = this.waiting.get(id)
      this.waiting.delete(id)
      if ('error' in answer) waiting?.reject(new Error(answer.error))
      else waiting?.resolve(answer.value)
      if (this.waiting.size === 0) this.idleTimer = setTimeout(() => this.close(), idleLimitMs).unref()
    })
    worker.on('error', (error) => this.end(error))
    return worker
  }

  private end(reason: Error): void {
    this.worker = undefined
    for (const { reject } of this.waiting.values()) reject(reason)
    this.waiting.clear()
  }
}

/** Converts byte arrays back to buffers, because a message from a worker loses the type. */
function afterTransfer({ path, from, before, after, ...change }: Change): Change {
  const pathOf = (path: FilePath) => (typeof path === 'string' ? path : Buffer.from(path))
  const kept = (there: Kept | undefined) => (there && 'link' in there ? { link: pathOf(there.link) } : there)
  const moved = from && { from: { ...from, path: pathOf(from.path) } }
  return { ...change, ...moved, path: pathOf(path), before: kept(before), after: kept(after) }
}
