import { parentPort, type Worker } from 'node:worker_threads'
import { messageOf } from '../../../shared/result'
import { startWorker } from './startWorker'

/** After this time without requests, the worker is ended to free its memory. */
const idleMs = 300_000

interface Waiting {
  resolve(answer: never): void
  reject(error: Error): void
}

type Reply = { id: number; answer: unknown } | { id: number; error: string }

/** A worker that answers requests with `answerRequests`. It is started by the first one. */
export class RequestWorker {
  private worker: Worker | undefined
  private readonly waiting = new Map<number, Waiting>()
  private lastId = 0
  private idleTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly name: string,
    private readonly workerData?: unknown,
  ) {}

  ask<Answer>(request: unknown): Promise<Answer> {
    clearTimeout(this.idleTimer)
    const worker = (this.worker ??= this.start())
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject })
      worker.postMessage({ id, request })
    })
  }

  /** Ends the worker and rejects the open requests. The next request starts it again. */
  close(reason: Error): void {
    clearTimeout(this.idleTimer)
    void this.worker?.terminate()
    this.worker = undefined
    for (const { reject } of this.waiting.values()) reject(reason)
    this.waiting.clear()
  }

  private start(): Worker {
    const worker = startWorker(this.name, this.workerData)
    worker.unref()
    worker.on('message', (reply: Reply) => {
      if (this.worker !== worker) return // it is being ended
      const request = this.waiting.get(reply.id)!
      this.waiting.delete(reply.id)
      if ('error' in reply) request.reject(new Error(reply.error))
      else request.resolve(reply.answer as never)
      if (this.waiting.size > 0) return
      this.idleTimer = setTimeout(() => this.close(new Error('worker is idle')), idleMs).unref()
    })
    worker.on('error', (error) => this.worker === worker && this.close(error))
    return worker
  }
}

/** Answers the requests of a `RequestWorker`; called in the worker. */
export function answerRequests<Request>(answer: (request: Request) => unknown): void {
  const reply = async ({ id, request }: { id: number; request: Request }) => {
    try {
      parentPort!.postMessage({ id, answer: await answer(request) } satisfies Reply)
    } catch (error) {
      parentPort!.postMessage({ id, error: messageOf(error) } satisfies Reply)
    }
  }
  parentPort!.on('message', (message) => void reply(message))
}
