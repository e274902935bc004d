import { once } from 'node:events'
import type { Worker } from 'node:worker_threads'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { startWorker } from '../../base/processes/startWorker'
import { PACKAGES_AND_CACHES } from '../folders/skippedFolders'
import { type FromWorker, type Hit, type SearchRequest, SHARED, type Task, type ToWorker } from './messages'

const THREADS = 4
const TIME_LIMIT_MS = 20_000
/** No file or folder takes longer, unless a pattern backtracks endlessly. */
const LONGEST_SILENCE_MS = 5000
const IDLE_LIMIT_MS = 300_000
/** Threads finish their current file before they stop. */
const STOPPING_MS = 200
const MAX_NAMED_FILES = 5

interface SearchResult {
  total: number
  /** Sorted by path and line. Hits in packages and caches come last. */
  hits: Hit[]
  /** Why hits may be missing, other than because of the limit. */
  incomplete?: string
  /** Office and PDF files, whose content was not searched. */
  documents: string[]
}

interface SearchOptions {
  /** Searches only these files, given by their paths relative to the folder. */
  files?: string[]
  timeoutMs?: number
  signal?: AbortSignal
}

/**
 * Searches in files, for the agent's tools and for the user. It uses its own threads, because a pattern may never end
 * and a thread can be terminated. One search runs at a time, on all threads, which are then kept for the next one.
 */
export class FolderSearch {
  private workers: Worker[] = []
  private shared = new Int32Array(new SharedArrayBuffer(8))
  private readonly queue = new KeyedQueue()
  private searches = 0
  private idleTimer: NodeJS.Timeout | undefined

  search(request: SearchRequest, options: SearchOptions = {}): Promise<SearchResult> {
    return this.queue.run('search', () => this.run(request, options))
  }

  close(): void {
    clearTimeout(this.idleTimer)
    for (const worker of this.workers) void worker.terminate()
    this.workers = []
  }

  private async run(request: SearchRequest, options: SearchOptions): Promise<SearchResult> {
    options.signal?.throwIfAborted()
    clearTimeout(this.idleTimer)
    const found: FromWorker = { total: 0, hits: [], partial: [], tooLarge: [], documents: [] }
    let stopped: string | undefined
    try {
      if (this.workers.length === 0) await this.start()
      if (!options.signal?.aborted) stopped = await this.finish(request, options, found)
    } catch (error) {
      this.close()
      throw error
    }
    if (stopped) this.close()
    else this.idleTimer = setTimeout(() => this.close(), IDLE_LIMIT_MS).unref()
    options.signal?.throwIfAborted()
    const sorted = found.hits.sort(byPlace)
    const hits = [...sorted.filter(isOwn), ...sorted.filter((hit) => !isOwn(hit))].slice(0, request.limit)
    return { total: found.total, hits, incomplete: stopped ?? leftOutText(found), documents: found.documents }
  }

  private async start(): Promise<void> {
    this.shared = new Int32Array(new SharedArrayBuffer(8))
    this.workers = Array.from({ length: THREADS }, () => {
      const worker = startWorker('folderSearch', this.shared.buffer)
      worker.unref()
      worker.on('error', () => {}) // an error after the end of its search can be ignored
      return worker
    })
    await Promise.all(this.workers.map((worker) => once(worker, 'online')))
  }

  /** Distributes the work until all threads are idle. Returns the reason if the search ends early. */
  private finish(
    request: SearchRequest,
    options: SearchOptions,
    found: FromWorker,
  ): Promise<string | undefined> {
    const { timeoutMs = TIME_LIMIT_MS, signal, files } = options
    const search = ++this.searches
    const idle = [...this.workers]
    const deferred: Task[] = []
    const assign = (tasks: Task[]) => idle.pop()!.postMessage({ search, request, tasks } satisfies ToWorker)
    const start = (tasks: Task[]) => {
      Atomics.store(this.shared, SHARED.idleThreads, THREADS - 1)
      assign(tasks)
    }
    return new Promise((resolve, reject) => {
      const timeText = `搜索超过 ${timeoutMs / 1000} 秒，只包含已搜索到的部分；请缩小目录范围`
      const limit = setTimeout(() => end(() => resolve(timeText)), timeoutMs)
      const silence = setTimeout(
        () => end(() => resolve('表达式在个别行上耗时过长，只包含已搜索到的部分；请改用更简单的表达式')),
        LONGEST_SILENCE_MS,
      )
      let stopping: NodeJS.Timeout | undefined
      const stop = () => {
        Atomics.store(this.shared, SHARED.stoppedSearch, search)
        stopping = setTimeout(() => end(() => reject(signal!.reason as Error)), STOPPING_MS)
      }
      const fail = (error: Error) => end(() => reject(error))
      const end = (settle: () => void) => {
        clearTimeout(limit)
        clearTimeout(silence)
        clearTimeout(stopping)
        signal?.removeEventListener('abort', stop)
        for (const worker of this.workers) worker.removeAllListeners('message').off('error', fail)
        settle()
      }
      signal?.addEventListener('abort', stop)
      for (const worker of this.workers) {
        worker.on('error', fail)
        worker.on('message', (message: FromWorker) => {
          silence.refresh()
          found.total += message.total
          for (const hit of message.hits) found.hits.push(hit)
          found.partial.push(...message.partial)
          found.tooLarge.push(...message.tooLarge)
          found.documents.push(...message.documents)
          if (request.stopsAtLimit && found.total >= request.limit)
            Atomics.store(this.shared, SHARED.stoppedSearch, search)
          if (message.spare) assign(message.spare)
          if (!message.idle) return
          idle.push(worker)
          deferred.push(...(message.deferred ?? []))
          if (idle.length < this.workers.length) Atomics.add(this.shared, SHARED.idleThreads, 1)
          else if (deferred.length > 0) start(deferred.splice(0))
          else end(() => resolve(undefined))
        })
      }
      start([{ folder: '', files }])
    })
  }
}

function leftOutText({ partial, tooLarge }: FromWorker): string | undefined {
  const texts = [
    partial.length > 0 && `${partial.length} 个文件的行过长，只搜索了一部分：${someOf(partial)}`,
    tooLarge.length > 0 && `${tooLarge.length} 个文件过大，没有搜索：${someOf(tooLarge)}`,
  ]
  return texts.filter(Boolean).join('；') || undefined
}

export function someOf(files: string[]): string {
  return files.sort().slice(0, MAX_NAMED_FILES).join('、') + (files.length > MAX_NAMED_FILES ? ' 等' : '')
}

const isOwn = ({ path }: Hit) => !path.split('/').some((name) => PACKAGES_AND_CACHES.has(name))

function byPlace(a: Hit, b: Hit): number {
  if (a.path !== b.path) return a.path < b.path ? -1 : 1
  return (a.line ?? 0) - (b.line ?? 0)
}
