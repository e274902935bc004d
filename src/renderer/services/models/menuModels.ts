import { create } from 'zustand'
import { builtInModels, type ModelPreset } from '../../../shared/models/modelMenu'
import { serviceAt } from '../../../shared/models/services'
import { failure } from '../../../shared/result'
import { isVendorEndpoint } from '../serverApi'
import { connectedService, type AiConfig } from './aiConfig'

/**
 * Limits the menu, because some services offer hundreds of models. The others can be found in the connection dialog.
 */
const MAX_LISTED = 30

/** The models of the menu: the built-in ones, and those that the connected service offers besides them. */
export const useMenuModels = create<ModelPreset[]>()(() => builtInModels)

export const menuModels = (): ModelPreset[] => useMenuModels.getState()

/** Adds the connected service's current model to the menu. */
export function listModelInUse(): void {
  const service = connectedService()
  const provider = providerAt(service)
  const isListed = menuModels().some(
    (model) => model.isFromService && model.id === service.model && model.provider === provider,
  )
  if (!isListed) list(service, [])
}

/** Adds the models that the connected service offers to the menu. */
export async function listServiceModels(): Promise<void> {
  const service = connectedService()
  const { endpoint: baseUrl, apiKey } = service
  if (isVendorEndpoint(baseUrl)) return
  const answer = await hostApi.models.findService({ baseUrl, apiKey }).catch(failure)
  if (answer.success && connectedService().endpoint === baseUrl) list(service, answer.data.models)
}

function list(service: AiConfig, names: string[]): void {
  const provider = providerAt(service)
  const builtIn = builtInModels.filter((model) => model.provider === provider).map(({ id }) => id)
  const offered = isVendorEndpoint(service.endpoint) ? [] : [...new Set([service.model, ...names])]
  const others = offered.filter((name) => !builtIn.includes(name)).slice(0, MAX_LISTED)
  const added = others.map((name): ModelPreset => ({
    ...{ id: name, name, provider, description: '' },
    isFromService: true,
  }))
  useMenuModels.setState([...builtInModels, ...added], true)
}

const providerAt = ({ endpoint }: AiConfig) => serviceAt(endpoint)?.id ?? 'custom'
