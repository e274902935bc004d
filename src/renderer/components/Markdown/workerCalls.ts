/**
 * Turns messages to and from a worker into promises. The client numbers each request and keeps its
 * callbacks in a map until a reply with the same number settles them. In the worker, requests form
 * a chain of promises, and each reply carries either a result or the message of an error.
 */
interface RequestMessage<Request> {
  id: number
  request: Request
}
type ResultMessage<Result> = { id: number; result: Result } | { id: number; error: string }

/** Returns a function that sends requests to a worker. The worker is started by the first one. */
export function createWorkerClient<Request, Result>(
  start: () => Worker,
): (request: Request) => Promise<Result> {
  const waiting = new Map<number, { resolve(result: Result): void; reject(error: Error): void }>()
  let worker: Worker | undefined
  let last = 0
  const listen = (started: Worker) => {
    started.onmessage = ({ data }: MessageEvent<ResultMessage<Result>>) => {
      const pending = waiting.get(data.id)
      waiting.delete(data.id)
      if ('error' in data) pending?.reject(new Error(data.error))
      else pending?.resolve(data.result)
    }
    // The event doesn't tell which request failed, so all that wait are rejected. Clearing
    // `worker` lets the next request start a new one.
    started.onerror = () => {
      for (const pending of waiting.values()) pending.reject(new Error('the worker has failed'))
      waiting.clear()
      worker = undefined
    }
    return started
  }
  return (request) => {
    worker ??= listen(start())
    const id = ++last
    worker.postMessage({ id, request } satisfies RequestMessage<Request>)
    // The callbacks are stored before a reply can be handled, because messages arrive only after
    // the current code has finished.
    return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }))
  }
}

/** Handles requests inside the worker, one after another. */
export function handleWorkerRequests<Request, Result>(handle: (request: Request) => Promise<Result>): void {
  let before: Promise<unknown> = Promise.resolve()
  addEventListener('message', ({ data: { id, request } }: MessageEvent<RequestMessage<Request>>) => {
    // A failure of `handle` becomes a reply, which keeps the chain intact for the next request.
    before = before
      .then(() => handle(request))
      .then(
        (result) => postMessage({ id, result } satisfies ResultMessage<Result>),
        (error: unknown) =>
          postMessage({ id, error: error instanceof Error ? error.message : String(error) }),
      )
  })
}
