import type { FoundService, ModelChoice } from '../../../shared/hostApi/models'
import { readAddress, versionedAddress } from '../../../shared/models/address'
import { ModelError, type ModelFailure } from '../request/ModelError'
import { createClient } from './modelRegistry'

const LIMIT_MS = 6_000

/** What only a service says that is really there. */
const fromService = new Set<ModelFailure>(['key', 'region', 'credit'])

/** Who answers at an address, and with which models: none where the service lists none. Throws a `ModelError`. */
export async function findService(place: Pick<ModelChoice, 'baseUrl' | 'apiKey'>): Promise<FoundService> {
  const signal = AbortSignal.timeout(LIMIT_MS)
  const clientOf = (provider: string, baseUrl: string) =>
    createClient({ provider, baseUrl, apiKey: place.apiKey, model: '' })
  const { baseUrl } = clientOf('custom', place.baseUrl ?? '').config // throws when something is missing
  const ask = async ([provider, baseUrl]: Way): Promise<FoundService> => ({
    provider,
    baseUrl,
    models: await clientOf(provider, baseUrl).listModels(signal),
  })

  const protocol = readAddress(place.baseUrl ?? '')?.protocol
  const answers = await Promise.allSettled(
    (protocol ? [[protocol, baseUrl] as Way] : waysAt(baseUrl)).map(ask),
  )
  const found = answers.find((answer) => answer.status === 'fulfilled')
  if (found) return found.value
  const errors = answers.flatMap((answer) => (answer.status === 'rejected' ? [answer.reason as unknown] : []))
  const telling = errors.find((error) => error instanceof ModelError && fromService.has(error.failure))
  const isThere = errors.some((error) => error instanceof ModelError && error.status !== undefined)
  if (telling || !isThere) throw telling ?? errors[0]
  return { provider: protocol ?? 'openai', baseUrl, models: [] }
}

/** A provider, and the address that it would have. */
type Way = [provider: string, baseUrl: string]

/** The best first: an Ollama also speaks as others do, but then reads only the end of a long request. */
function waysAt(baseUrl: string): Way[] {
  const versioned = versionedAddress(baseUrl)
  return [
    ['ollama', baseUrl],
    ['openai', baseUrl],
    ...(versioned ? [['openai', versioned] as Way] : []),
    ['anthropic', baseUrl],
  ]
}
