/** What comes in time, or 'late'. The work itself goes on. */
export async function withinTime<Answer>(
  work: Answer | Promise<Answer>,
  ms: number,
): Promise<Answer | 'late'> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<'late'>((resolve) => {
    timer = setTimeout(resolve, Math.max(ms, 0), 'late')
  })
  try {
    return await Promise.race([work, late])
  } finally {
    clearTimeout(timer)
  }
}
