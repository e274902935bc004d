/** Returns the result of a promise. If the signal is aborted first, calls `stop` and rejects. */
export async function orAborted<Answer>(
  result: Promise<Answer>,
  signal: AbortSignal | undefined,
  stop: () => void,
): Promise<Answer> {
  if (!signal) return result
  const over = new AbortController()
  const stopped = new Promise<never>((_, reject) => {
    const end = () => {
      stop()
      reject(new DOMException('Aborted by client', 'AbortError'))
    }
    if (signal.aborted) end()
    else signal.addEventListener('abort', end, { signal: over.signal })
  })
  return Promise.race([result, stopped]).finally(() => over.abort())
}
