/**
 * Waits for the work, but at most `graceMs` after the signal was aborted. After that, its result and errors are
 * ignored.
 */
export async function untilStopped<Result>(
  work: Promise<Result>,
  signal: AbortSignal,
  graceMs = 0,
): Promise<Result | undefined> {
  const over = new AbortController()
  let timer: NodeJS.Timeout | undefined
  const stopped = new Promise<undefined>((resolve) => {
    const wait = () => (timer = setTimeout(() => resolve(undefined), graceMs))
    if (signal.aborted) wait()
    else signal.addEventListener('abort', wait, { signal: over.signal })
  })
  try {
    return await Promise.race([work, stopped])
  } catch (error) {
    if (signal.aborted) return undefined
    throw error
  } finally {
    over.abort()
    clearTimeout(timer)
  }
}
