export const late = Symbol('late')

/** What comes in time, or `late`. The work itself goes on. */
export async function withinTime<Answer>(
  work: Answer | Promise<Answer>,
  ms: number,
): Promise<Answer | typeof late> {
  let timer: NodeJS.Timeout | undefined
  const end = new Promise<typeof late>((resolve) => {
    timer = setTimeout(resolve, Math.max(ms, 0), late)
  })
  try {
    return await Promise.race([work, end])
  } finally {
    clearTimeout(timer)
  }
}
