const LONGEST_WAIT_MS = 3000

/** What a service answers, or something else when it is slow or fails: no message waits long for it. */
export const soon = <Answer>(asked: Promise<Answer>, otherwise: Answer): Promise<Answer> =>
  Promise.race([
    asked.catch(() => otherwise),
    new Promise<Answer>((resolve) => setTimeout(resolve, LONGEST_WAIT_MS, otherwise)),
  ])
