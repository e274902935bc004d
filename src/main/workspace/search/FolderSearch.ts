import type { Worker } from 'node:worker_threads'
import { KeyedQueue } from '../../base/processes/KeyedQueue'
import { startWorker } from '../../base/processes/workers'
import type { FromWorker, Hit, SearchRequest, Task, ToWorker } from './messages'

const THREADS = 4
const TIME_LIMIT_MS = 20_000
const KEPT_WARM_MS = 300_000

interface SearchResult {
  total: number
  /** In order of path and line. */
  hits: Hit[]
  /** False when the time ran out first. */
  complete: boolean
}

interface SearchOptions {
  /** Only these files of the folder itself. */
  files?: string[]
  timeoutMs?: number
  signal?: AbortSignal
}

/**
 * Searches folders in threads of its own: a pattern from a model may take for ever, and then only its
 * threads end. One search runs at a time, on all threads; they stay for the next one.
 */
export class FolderSearch {
  private workers: Worker[] = []
  /** How many threads wait for work; the busy ones read it and give some of theirs away. */
  private waiting = new Int32Array(new SharedArrayBuffer(4))
  private readonly queue = new KeyedQueue()
  private searches = 0
  private rest: NodeJS.Timeout | undefined

  search(request: SearchRequest, options: SearchOptions = {}): Promise<SearchResult> {
    return this.queue.run('search', () => this.run(request, options))
  }

  close(): void {
    clearTimeout(this.rest)
    for (const worker of this.workers) void worker.terminate()
    this.workers = []
  }

  private async run(request: SearchRequest, options: SearchOptions): Promise<SearchResult> {
    options.signal?.throwIfAborted()
    clearTimeout(this.rest)
    if (this.workers.length === 0) this.start()
    const result: SearchResult = { total: 0, hits: [], complete: true }
    try {
      result.complete = await this.finish(request, options, result)
    } catch (error) {
      this.close()
      throw error
    }
    if (result.complete) this.rest = setTimeout(() => this.close(), KEPT_WARM_MS).unref()
    else this.close()
    result.hits.sort(byPlace)
    result.hits.length = Math.min(result.hits.length, request.limit)
    return result
  }

  private start(): void {
    this.waiting = new Int32Array(new SharedArrayBuffer(4))
    this.workers = Array.from({ length: THREADS }, () => {
      const worker = startWorker('folderSearch', this.waiting.buffer)
      worker.unref()
      worker.on('error', () => {}) // one that comes after its search has ended concerns nobody
      return worker
    })
  }

  /** Hands out the work until no thread has any; answers false when the time runs out first. */
  private finish(request: SearchRequest, options: SearchOptions, result: SearchResult): Promise<boolean> {
    const search = ++this.searches
    const idle = [...this.workers]
    const give = (tasks: Task[]) => idle.pop()!.postMessage({ search, request, tasks } satisfies ToWorker)
    return new Promise<boolean>((resolve, reject) => {
      const timer = setTimeout(() => end(() => resolve(false)), options.timeoutMs ?? TIME_LIMIT_MS)
      const stop = () => end(() => reject(options.signal!.reason as Error))
      const fail = (error: Error) => end(() => reject(error))
      const end = (settle: () => void) => {
        clearTimeout(timer)
        options.signal?.removeEventListener('abort', stop)
        for (const worker of this.workers) worker.removeAllListeners('message').off('error', fail)
        settle()
      }
      options.signal?.addEventListener('abort', stop)
      for (const worker of this.workers) {
        worker.on('error', fail)
        worker.on('message', (found: FromWorker) => {
          result.total += found.total
          for (const hit of found.hits) result.hits.push(hit)
          if (found.spare) give(found.spare)
          if (!found.idle) return
          idle.push(worker)
          if (idle.length === this.workers.length) end(() => resolve(true))
          else Atomics.add(this.waiting, 0, 1)
        })
      }
      Atomics.store(this.waiting, 0, THREADS - 1)
      give([{ folder: '', files: options.files }])
    })
  }
}

function byPlace(a: Hit, b: Hit): number {
  if (a.path !== b.path) return a.path < b.path ? -1 : 1
  return (a.line ?? 0) - (b.line ?? 0)
}
