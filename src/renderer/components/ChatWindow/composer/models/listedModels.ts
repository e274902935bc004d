/*
 * Fills the store's customModels with entries for the connected service. One function puts in the
 * model in use, the other asks the service for its model names, and both end in the same helper.
 * That helper replaces the whole array, so entries of a service used before disappear. An entry
 * counts as known by its name together with its provider.
 */
import type { ModelPreset } from '../../../../../shared/models/modelMenu'
import { modelFacts } from '../../../../../shared/models/models'
import { serviceAt } from '../../../../../shared/models/services'
import { failure } from '../../../../../shared/result'
import { connectedService, type AiConfig } from '../../../../services/models/aiConfig'
import { isVendorEndpoint } from '../../../../services/serverApi'
import { useModelPresetsStore } from '../../../../stores/useModelPresetsStore'

/**
 * Limits the menu, because some services offer hundreds of models. The others can be found in the connection dialog.
 */
const MAX_LISTED = 30

/** Adds the connected service's current model to the menu. */
export function listModelInUse(): void {
  const service = connectedService()
  const { customModels } = useModelPresetsStore.getState()
  const isListed = customModels.some(
    ({ id, provider }) => id === service.model && provider === providerAt(service),
  )
  // With no names given, the new list holds at most the model in use.
  if (!isListed) list(service, [])
}

export async function listServiceModels(): Promise<void> {
  const service = connectedService()
  const { endpoint: baseUrl, apiKey } = service
  if (isVendorEndpoint(baseUrl)) return
  const answer = await hostApi.models.findService({ baseUrl, apiKey }).catch(failure)
  // The user may connect another service while the request runs. The answer is then dropped, and a
  // failed request leaves the menu as it was.
  if (answer.success && connectedService().endpoint === baseUrl) list(service, answer.data.models)
}

function list(service: AiConfig, names: string[]): void {
  const provider = providerAt(service)
  const { models } = useModelPresetsStore.getState()
  const offered = models.filter((model) => model.provider === provider).map(({ id }) => id)
  // The model in use goes first, so the limit can't cut it off. With "a" in use, names b, a, c and
  // a preset for b, the result is a, c.
  const listed = isVendorEndpoint(service.endpoint)
    ? []
    : [...new Set([service.model, ...names])].filter((name) => !offered.includes(name)).slice(0, MAX_LISTED)
  useModelPresetsStore.setState({ customModels: listed.map((name) => presetOf(name, provider)) })
}

const providerAt = ({ endpoint }: AiConfig) => serviceAt(endpoint)?.id ?? 'custom'

function presetOf(name: string, provider: string): ModelPreset {
  // Limits that aren't known are stored as 0.
  const { contextLength = 0, answerLimit = 0 } = modelFacts(name)
  const unknown = { capabilities: [], description: '', isBuiltIn: false }
  return { id: name, name, provider, contextLength, maxTokens: answerLimit, ...unknown }
}
