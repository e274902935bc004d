/*
 * Puts a cache in front of the gallery's calls, so repeated searches and reopened extensions are
 * answered without asking again. Each wrapped function has its own cache, and its promise never
 * rejects, as errors become failed results.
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
  const cache = new Map<string, { answer: Promise<Answer | Failure>; askedAt: number }>()
  return (...args: Args): Promise<Answer | Failure> => {
    // Old entries go first, so whatever is found below is younger than five minutes.
    for (const [key, { askedAt }] of cache) if (Date.now() - askedAt >= KEPT_MS) cache.delete(key)
    const key = JSON.stringify(args)
    const known = cache.get(key)
    // This may still be pending, so simultaneous equal calls share one request.
    if (known) return known.answer
    const result = ask(...args).catch(failure)
    cache.set(key, { answer: result, askedAt: Date.now() })
    void result.then(({ success }) => success || cache.delete(key))
    return result
  }
}
