export const TIMED_OUT = Symbol('timed out')

/** The answer, or `TIMED_OUT` when it takes longer. The work itself goes on. */
export async function withTimeout<Answer>(
  work: Answer | Promise<Answer>,
  ms: number,
): Promise<Answer | typeof TIMED_OUT> {
  let timer: NodeJS.Timeout | undefined
  const end = new Promise<typeof TIMED_OUT>((resolve) => {
    timer = setTimeout(resolve, Math.max(ms, 0), TIMED_OUT)
  })
  try {
    return await Promise.race([work, end])
  } finally {
    clearTimeout(timer)
  }
}
