/*
 * Connects the `models` requests of the bridge to the service list, the client factory, the token
 * counter and the search for connections. Only the connection test catches its errors and turns
 * them into a failure result; a rejected search for connections rejects its handler too.
 */
import { modelServices } from '../../../shared/models/services'
import { failure } from '../../../shared/result'
import type { Bridge } from '../../bridge/bridge'
import { detectConnections } from './detectConnections'
import { explainModelFailure } from '../request/ModelError'
import { modelRegistry } from './modelRegistry'
import { countTokens } from '../request/usage'

/** Answers `models.*`; no answer ever holds a key. */
export function registerModelOperations(bridge: Bridge): void {
  bridge.handle('models', {
    listProviders: async () => ({
      success: true,
      data: modelServices.map(({ id, name, baseUrl, needsKey }) => ({ id, name, baseUrl, needsKey })),
    }),
    async testConnection(choice) {
      try {
        // Creation stays inside the `try` because it throws when a setting is missing.
        await modelRegistry.createProvider(choice, { maxRetries: 0 }).testConnection()
        return { success: true }
      } catch (error) {
        return failure(explainModelFailure(error) ?? error, '模型没有回答')
      }
    },
    countTokens: async ({ text }) => ({ success: true, data: countTokens(text) }),
    detectConnections: async () => ({ success: true, data: await detectConnections() }),
  })
}
