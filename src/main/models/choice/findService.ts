import type { FoundService, ModelChoice } from '../../../shared/hostApi/models'
import { readAddress, versionedAddress } from '../../../shared/models/address'
import { ModelError, type ModelFailure } from '../request/ModelError'
import { createClient } from './modelRegistry'

const LIMIT_MS = 6_000

/** Failures that only a real model service reports. */
const onlyFromService = new Set<ModelFailure>(['key', 'region', 'quota', 'credit'])

/** Returns the service at an address with its models, if it lists any. Throws a `ModelError` if there is none. */
export async function findService(place: Pick<ModelChoice, 'baseUrl' | 'apiKey'>): Promise<FoundService> {
  const signal = AbortSignal.timeout(LIMIT_MS)
  const clientOf = (provider: string, baseUrl: string) =>
    createClient({ provider, baseUrl, apiKey: place.apiKey, model: '' })
  const { baseUrl } = clientOf('custom', place.baseUrl ?? '').config // throws if something is missing
  const ask = async ([provider, baseUrl]: Attempt): Promise<FoundService> => ({
    provider,
    baseUrl,
    models: await clientOf(provider, baseUrl).listModels(signal),
  })

  const protocol = readAddress(place.baseUrl ?? '')?.protocol
  const answers = await Promise.allSettled(
    (protocol ? [[protocol, baseUrl] as Attempt] : attemptsAt(baseUrl)).map(ask),
  )
  const found = answers.find((answer) => answer.status === 'fulfilled')
  if (found) return found.value
  const errors = answers.flatMap((answer) => (answer.status === 'rejected' ? [answer.reason as unknown] : []))
  const meaningful = errors.find((error) => error instanceof ModelError && onlyFromService.has(error.failure))
  const isThere = errors.some((error) => error instanceof ModelError && error.status !== undefined)
  if (meaningful || !isThere) throw meaningful ?? errors[0]
  return { provider: protocol ?? 'openai', baseUrl, models: [] }
}

/** A provider, and the address that it would use. */
type Attempt = [provider: string, baseUrl: string]

/** Returns the ways to try, best first. Ollama also supports the others' protocol, but then truncates long requests. */
function attemptsAt(baseUrl: string): Attempt[] {
  const versioned = versionedAddress(baseUrl)
  return [
    ['ollama', baseUrl],
    ['openai', baseUrl],
    ...(versioned ? [['openai', versioned] as Attempt] : []),
    ['anthropic', baseUrl],
  ]
}
