/*
 * Asks the host for extension searches, single extensions and their texts, and reuses each
 * successful answer for five minutes.
 */
import { failure, type Failure } from '../../../../../shared/result'

const KEPT_MS = 300_000

export const searchGallery = cached((query: string, page: number, pageSize: number) =>
  hostApi.extension.search(query, page, pageSize),
)
export const findExtension = cached((id: string) => hostApi.extension.find(id))
export const readExtensionText = cached((id: string, kind: 'readme' | 'changelog') =>
  hostApi.extension.readText(id, kind),
)

/** Caches successful results by their arguments. */
function cached<Args extends unknown[], Answer extends { success: boolean }>(
  ask: (...args: Args) => Promise<Answer>,
) {
  const answers = new Map<string, { answer: Promise<Answer | Failure>; askedAt: number }>()
  return (...args: Args): Promise<Answer | Failure> => {
    for (const [key, { askedAt }] of answers) if (Date.now() - askedAt >= KEPT_MS) answers.delete(key)
    const key = JSON.stringify(args)
    const known = answers.get(key)
    // The promise itself is stored, so callers that ask the same while it is pending share one
    // request.
    if (known) return known.answer
    const answer = ask(...args).catch(failure)
    answers.set(key, { answer, askedAt: Date.now() })
    // A failure is forgotten once it is there, so the next call with these arguments asks again.
    void answer.then(({ success }) => success || answers.delete(key))
    return answer
  }
}
