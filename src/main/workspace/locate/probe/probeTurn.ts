/** How much is being done on the user's files that no probe may disturb. */
let others = 0
let probe: { end: AbortController; ended: Promise<unknown> } | undefined

/** For whoever reads or changes the user's files: a probe under way takes its marker out first, and none begins meanwhile. */
export async function beforeProbes<Answer>(work: () => Answer | Promise<Answer>): Promise<Answer> {
  others++
  try {
    if (probe) {
      probe.end.abort()
      await probe.ended
    }
    return await work()
  } finally {
    others--
  }
}

/** Runs a probe, which has to end at its signal. Answers nothing while there is another, or others need the files. */
export async function probeAlone<Answer>(
  work: (signal: AbortSignal) => Promise<Answer>,
): Promise<Answer | undefined> {
  if (others > 0 || probe) return undefined
  const end = new AbortController()
  const running = work(end.signal)
  probe = { end, ended: running.catch(() => {}) }
  try {
    return await running
  } finally {
    probe = undefined
  }
}
