export const TIMED_OUT = Symbol('timed out')

/** A timer with a longer delay would fire immediately. */
export const longestTimer = 2 ** 31 - 1

/** Returns the result of the work, or `TIMED_OUT` if it takes longer. The work itself continues. */
export async function withTimeout<Answer>(
  work: Answer | Promise<Answer>,
  ms: number,
): Promise<Answer | typeof TIMED_OUT> {
  let timer: NodeJS.Timeout | undefined
  const end = new Promise<typeof TIMED_OUT>((resolve) => {
    timer = setTimeout(resolve, Math.min(Math.max(ms, 0), longestTimer), TIMED_OUT)
  })
  try {
    return await Promise.race([work, end])
  } finally {
    clearTimeout(timer)
  }
}
