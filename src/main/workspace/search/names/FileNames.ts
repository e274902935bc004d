import { basename, join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import type { FoundFiles } from '../../../../shared/hostApi/workspace'
import { startWorker } from '../../../base/processes/startWorker'
import type { Answer, Question } from './fileNames.worker'

const KEPT_MS = 600_000

interface Asked {
  folder: string
  resolve(found: FoundFiles): void
  reject(error: Error): void
}

/** Finds files by name while one types. Their list is kept in a thread for as long as someone asks now and then. */
export class FileNames {
  private worker: Worker | undefined
  private readonly asked = new Map<number, Asked>()
  private questions = 0
  private rest: NodeJS.Timeout | undefined

  find(folder: string, query: string, withHidden = false): Promise<FoundFiles> {
    clearTimeout(this.rest)
    this.rest = setTimeout(() => this.close(), KEPT_MS).unref()
    this.worker ??= this.start()
    const id = ++this.questions
    this.worker.postMessage({ id, folder, query, withHidden } satisfies Question)
    return new Promise((resolve, reject) => this.asked.set(id, { folder, resolve, reject }))
  }

  close(): void {
    this.end(new Error('文件搜索已停止'))
  }

  private start(): Worker {
    const worker = startWorker('fileNames', undefined)
    worker.unref()
    worker.on('message', ({ id, files, isReading }: Answer) => {
      const question = this.asked.get(id)
      if (!question) return // the thread is being ended
      this.asked.delete(id)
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
    clearTimeout(this.rest)
    void this.worker?.terminate()
    this.worker = undefined
    for (const { reject } of this.asked.values()) reject(error)
    this.asked.clear()
  }
}
