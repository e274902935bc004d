import { basename, join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import type { FoundFiles } from '../../../../shared/hostApi/workspace'
import { startWorker } from '../../../base/processes/startWorker'
import type { NameQueryResult, NameQuery } from './fileNames.worker'

const IDLE_LIMIT_MS = 600_000

interface OpenQuery {
  folder: string
  resolve(found: FoundFiles): void
  reject(error: Error): void
}

/** Finds files by name while the user types. A worker keeps the file lists until nobody has searched for some time. */
export class FileNames {
  private worker: Worker | undefined
  private readonly openQueries = new Map<number, OpenQuery>()
  private lastId = 0
  private idleTimer: NodeJS.Timeout | undefined

  find(folder: string, query: string, withHidden = false): Promise<FoundFiles> {
    clearTimeout(this.idleTimer)
    this.idleTimer = setTimeout(() => this.close(), IDLE_LIMIT_MS).unref()
    this.worker ??= this.start()
    const id = ++this.lastId
    this.worker.postMessage({ id, folder, query, withHidden } satisfies NameQuery)
    return new Promise((resolve, reject) => this.openQueries.set(id, { folder, resolve, reject }))
  }

  close(): void {
    this.end(new Error('文件搜索已停止'))
  }

  private start(): Worker {
    const worker = startWorker('fileNames', undefined)
    worker.unref()
    worker.on('message', ({ id, files, isReading }: NameQueryResult) => {
      const question = this.openQueries.get(id)
      if (!question) return // the worker is being terminated
      this.openQueries.delete(id)
      const found = files.map(({ path, positions }) => ({
        name: basename(path),
        path: join(question.folder, path),
        place: path,
        positions,
      }))
      question.resolve({ files: found, isReading })
    })
    worker.on('error', (error) => this.worker === worker && this.end(error))
    return worker
  }

  private end(error: Error): void {
    clearTimeout(this.idleTimer)
    void this.worker?.terminate()
    this.worker = undefined
    for (const { reject } of this.openQueries.values()) reject(error)
    this.openQueries.clear()
  }
}
