/*
 * Answers the `models` requests of the bridge, from listing services to counting tokens. Searches
 * and connection tests both pass through `toResult`, which turns a rejection into a problem
 * report. A test first builds a client to learn the address, then searches for the service there,
 * and finally asks the model, if necessary a second time in another protocol.
 */
import type { FoundService, ModelChoice } from '../../../shared/hostApi/models'
import { modelServices } from '../../../shared/models/services'
import { isCloudAddress } from '../../../shared/serverConfig'
import type { Bridge } from '../../bridge/bridge'
import { ModelError } from '../request/ModelError'
import { estimateTokens } from '../../../shared/models/estimateTokens'
import { connectionProblem } from './connectionProblem'
import { detectConnections } from './detectConnections'
import { environmentKey } from './environmentConnection'
import { findService } from './findService'
import { modelRegistry } from './modelRegistry'

/** A connection test must report its result within ten seconds. */
const TEST_LIMIT_MS = 9_000

/** Registers `models.*`. No result ever contains a key. */
export function registerModelOperations(bridge: Bridge): void {
  // `connectionProblem` learns only whether a key was at hand, from the choice or the environment,
  // and not the key itself.
  const toResult = (search: Promise<FoundService>, { apiKey, baseUrl = '' }: Partial<ModelChoice>) =>
    search.then(
      (data) => ({ success: true as const, data }),
      (error: unknown) => connectionProblem(error, Boolean(apiKey || environmentKey(baseUrl))),
    )
  bridge.handle('models', {
    listProviders: async () => ({
      success: true,
      data: modelServices.map(({ id, name, baseUrl, needsKey }) => ({ id, name, baseUrl, needsKey })),
    }),
    findService: (place) => toResult(findService(place), place),
    testConnection: (choice) => toResult(testConnection(choice), choice),
    contextLength: async (choice) => modelRegistry.createProvider(choice).contextLength,
    countTokens: async ({ text }) => ({ success: true, data: estimateTokens(text) }),
    detectConnections: async () => ({ success: true, data: await detectConnections() }),
  })
}

/** Throws if the model doesn't answer. A model that is only slow may still be loading, and passes the test. */
async function testConnection(choice: ModelChoice): Promise<FoundService> {
  const end = Date.now() + TEST_LIMIT_MS
  const usual = modelRegistry.createProvider(choice).config.baseUrl
  // A hosted model needs no search. Its empty model list also means that a timeout counts as a
  // failure below.
  const service = isCloudAddress(usual)
    ? { provider: choice.provider, baseUrl: usual, models: [] }
    : await findService({ ...choice, baseUrl: choice.baseUrl || usual })
  const ask = (service: FoundService) => {
    // All steps share one deadline: if the search took 3 seconds, the first request gets about
    // 6000 ms, and a second one only what is left after that.
    const limits = { maxRetries: 0, timeoutMs: end - Date.now() }
    // `service` is spread last so that the provider and address that were found replace the chosen
    // ones.
    return modelRegistry.createProvider({ ...choice, ...service }, limits).testConnection()
  }
  try {
    await ask(service)
  } catch (error) {
    const failure = error instanceof ModelError ? error.failure : undefined
    if (failure === 'timeout' && service.models.includes(choice.model)) return service
    // Services of both protocols list their models in the same way.
    const other = { ...service, provider: 'anthropic' }
    const mayBeOther = service.provider === 'openai' && (failure === 'unreachable' || failure === 'key')
    if (!mayBeOther) throw error
    const isOther = await ask(other).then(
      () => true,
      () => false,
    )
    // The first error is the one to report; the second attempt only shows that the other protocol
    // doesn't work either.
    if (!isOther) throw error
    return other
  }
  return service
}
