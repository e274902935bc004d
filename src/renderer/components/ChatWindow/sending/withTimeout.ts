const MAX_WAIT_MS = 2000
/** How long further requests get the default value at once after one has timed out. */
const SKIP_MS = 60_000

const late = Symbol('late')
let skipUntil = 0

/**
 * Returns the result of a request, or a default value if the cloud service is slow or fails. This keeps messages from
 * being delayed.
 */
export async function withTimeout<Answer>(asked: Promise<Answer>, otherwise: Answer): Promise<Answer> {
  const answer = asked.catch(() => otherwise)
  if (Date.now() < skipUntil) return otherwise
  let timer: ReturnType<typeof setTimeout> | undefined
  const waited = new Promise<typeof late>((resolve) => {
    timer = setTimeout(resolve, MAX_WAIT_MS, late)
  })
  const first = await Promise.race([answer, waited])
  clearTimeout(timer)
  if (first !== late) return first
  skipUntil = Date.now() + SKIP_MS
  return otherwise
}
