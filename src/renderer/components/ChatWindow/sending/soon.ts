const LONGEST_WAIT_MS = 2000
/** A service that was too slow is not waited for again so soon. */
const IMPATIENT_MS = 60_000

const late = Symbol('late')
let impatientUntil = 0

/** What the cloud service answers, or something else when it is slow or fails: no message waits long for it. */
export async function soon<Answer>(asked: Promise<Answer>, otherwise: Answer): Promise<Answer> {
  const answer = asked.catch(() => otherwise)
  if (Date.now() < impatientUntil) return otherwise
  let timer: ReturnType<typeof setTimeout> | undefined
  const waited = new Promise<typeof late>((resolve) => {
    timer = setTimeout(resolve, LONGEST_WAIT_MS, late)
  })
  const first = await Promise.race([answer, waited])
  clearTimeout(timer)
  if (first !== late) return first
  impatientUntil = Date.now() + IMPATIENT_MS
  return otherwise
}
