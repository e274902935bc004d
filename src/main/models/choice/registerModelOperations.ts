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

/** Whoever tests a connection is told what is wrong before ten seconds are over. */
const TEST_LIMIT_MS = 9_000

/** Answers `models.*`; no answer ever holds a key. */
export function registerModelOperations(bridge: Bridge): void {
  const told = (search: Promise<FoundService>, { apiKey, baseUrl = '' }: Partial<ModelChoice>) =>
    search.then(
      (data) => ({ success: true as const, data }),
      (error: unknown) => connectionProblem(error, Boolean(apiKey || environmentKey(baseUrl))),
    )
  bridge.handle('models', {
    listProviders: async () => ({
      success: true,
      data: modelServices.map(({ id, name, baseUrl, needsKey }) => ({ id, name, baseUrl, needsKey })),
    }),
    findService: (place) => told(findService(place), place),
    testConnection: (choice) => told(testConnection(choice), choice),
    countTokens: async ({ text }) => ({ success: true, data: estimateTokens(text) }),
    detectConnections: async () => ({ success: true, data: await detectConnections() }),
  })
}

/** Throws when the model gives no answer. One that is there may still be loading. */
async function testConnection(choice: ModelChoice): Promise<FoundService> {
  const end = Date.now() + TEST_LIMIT_MS
  const usual = modelRegistry.createProvider(choice).config.baseUrl
  const service = isCloudAddress(usual)
    ? { provider: choice.provider, baseUrl: usual, models: [] }
    : await findService({ ...choice, baseUrl: choice.baseUrl || usual })
  const ask = (service: FoundService) => {
    const patience = { maxRetries: 0, timeoutMs: end - Date.now() }
    return modelRegistry.createProvider({ ...choice, ...service }, patience).testConnection()
  }
  try {
    await ask(service)
  } catch (error) {
    const failure = error instanceof ModelError ? error.failure : undefined
    if (failure === 'timeout' && service.models.includes(choice.model)) return service
    // Both protocols list their models in the same way.
    const other = { ...service, provider: 'anthropic' }
    const mayBeOther = service.provider === 'openai' && (failure === 'unreachable' || failure === 'key')
    if (!mayBeOther) throw error
    const isOther = await ask(other).then(
      () => true,
      () => false,
    )
    if (!isOther) throw error
    return other
  }
  return service
}
