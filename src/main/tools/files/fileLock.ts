const queues = new Map<string, Promise<unknown>>()

/** One change of a file at a time, in the order asked for. The path is the file's real one. */
export function withFileLock<Answer>(path: string, work: () => Promise<Answer>): Promise<Answer> {
  const result = (queues.get(path) ?? Promise.resolve()).then(work)
  const settled = result.then(
    () => {},
    () => {},
  )
  queues.set(path, settled)
  void settled.then(() => {
    if (queues.get(path) === settled) queues.delete(path)
  })
  return result
}
