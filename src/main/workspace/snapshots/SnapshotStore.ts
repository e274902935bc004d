import type { Worker } from 'node:worker_threads'
import { messageOf } from '../../../shared/result'
import { startWorker } from '../../base/processes/startWorker'
import type { FilePath } from './bytePaths'
import type { Change, Kept, Snapshot } from './snapshot'
import type { Needs } from './SnapshotFolders'
import type { Answer, Order } from './snapshots.worker'

const keptWarmMs = 300_000
const closed = new Error('程序正在退出')

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

/**
 * Keeps the state of folders, so that whatever a command changes in them can be seen and undone. The work is
 * done in a thread of its own, one order after another.
 */
export class SnapshotStore {
  private worker: Worker | undefined
  private readonly waiting = new Map<number, Waiting>()
  private orders = 0
  private rest: NodeJS.Timeout | undefined

  /** The folder lies right in that of the program's own data. */
  constructor(private readonly folder: string) {}

  /**
   * Never fails: what can't be kept is told in the snapshot's problems. Of a folder that is too large to be
   * copied, only the files and folders in `onlyPaths` are kept.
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

  /** By all that has changed the folders meanwhile. Fails when the snapshot has been dropped. */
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

  /** Whatever is under way stops; the store stays usable. */
  close(): void {
    clearTimeout(this.rest)
    void this.worker?.terminate()
    this.end(closed)
  }

  private ask(order: Order): Promise<unknown> {
    clearTimeout(this.rest)
    this.worker ??= this.start()
    const id = ++this.orders
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject })
      this.worker!.postMessage({ id, order })
    })
  }

  private start(): Worker {
    const worker = startWorker('snapshots', this.folder)
    worker.unref()
    worker.on('message', ({ id, answer }: { id: number; answer: Answer }) => {
      const waiting = this.waiting.get(id)
      this.waiting.delete(id)
      if ('error' in answer) waiting?.reject(new Error(answer.error))
      else waiting?.resolve(answer.value)
      if (this.waiting.size === 0) this.rest = setTimeout(() => this.close(), keptWarmMs).unref()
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

/** What was a buffer in the worker arrives as plain bytes. */
function afterTransfer({ path, from, before, after, ...change }: Change): Change {
  const pathOf = (path: FilePath) => (typeof path === 'string' ? path : Buffer.from(path))
  const kept = (there: Kept | undefined) => (there && 'link' in there ? { link: pathOf(there.link) } : there)
  const moved = from && { from: { ...from, path: pathOf(from.path) } }
  return { ...change, ...moved, path: pathOf(path), before: kept(before), after: kept(after) }
}
