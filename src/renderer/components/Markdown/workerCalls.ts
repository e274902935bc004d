interface Question<Asked> {
  id: number
  asked: Asked
}
type Answer<Told> = { id: number; told: Told } | { id: number; error: string }

/** Returns a function that sends requests to a worker. The worker is started by the first one. */
export function createWorkerClient<Asked, Told>(start: () => Worker): (asked: Asked) => Promise<Told> {
  const waiting = new Map<number, { resolve(told: Told): void; reject(error: Error): void }>()
  let worker: Worker | undefined
  let last = 0
  const listen = (started: Worker) => {
    started.onmessage = ({ data }: MessageEvent<Answer<Told>>) => {
      const question = waiting.get(data.id)
      waiting.delete(data.id)
      if ('error' in data) question?.reject(new Error(data.error))
      else question?.resolve(data.told)
    }
    started.onerror = () => {
      for (const question of waiting.values()) question.reject(new Error('the worker has failed'))
      waiting.clear()
      worker = undefined
    }
    return started
  }
  return (asked) => {
    worker ??= listen(start())
    const id = ++last
    worker.postMessage({ id, asked } satisfies Question<Asked>)
    return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }))
  }
}

/** Handles requests inside the worker, one after another. */
export function handleWorkerRequests<Asked, Told>(handle: (asked: Asked) => Promise<Told>): void {
  let before: Promise<unknown> = Promise.resolve()
  addEventListener('message', ({ data: { id, asked } }: MessageEvent<Question<Asked>>) => {
    before = before
      .then(() => handle(asked))
      .then(
        (told) => postMessage({ id, told } satisfies Answer<Told>),
        (error: unknown) =>
          postMessage({ id, error: error instanceof Error ? error.message : String(error) }),
      )
  })
}
