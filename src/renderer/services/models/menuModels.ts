import { create } from 'zustand'
import { builtInModels, type ModelPreset } from '../../../shared/models/modelMenu'
import { serviceAt } from '../../../shared/models/services'
import { failure } from '../../../shared/result'
import { isVendorEndpoint } from '../serverApi'
import { connectedService } from './aiConfig'
import { useChosenModel } from './chosenModel'

/**
 * Limits the menu, because some services offer hundreds of models. The others can be found in the connection dialog.
 */
const MAX_LISTED = 30

/** The names of the models that a service has listed. */
const useListedNames = create<{ endpoint: string; names: string[] }>()(() => ({ endpoint: '', names: [] }))

/** Returns the models of the menu: the built-in ones, and those that the connected service offers besides them. */
export function menuModels(): ModelPreset[] {
  const { endpoint, model } = connectedService()
  if (isVendorEndpoint(endpoint)) return builtInModels
  const provider = serviceAt(endpoint)?.id ?? 'custom'
  const builtIn = builtInModels.filter((each) => each.provider === provider).map(({ id }) => id)
  const listed = useListedNames.getState()
  const offered = new Set([model, ...(listed.endpoint === endpoint ? listed.names : [])])
  const others = [...offered].filter((name) => !builtIn.includes(name)).slice(0, MAX_LISTED)
  return [
    ...builtInModels,
    ...others.map((id) => ({ id, name: id, provider, description: '', isFromService: true as const })),
  ]
}

export function useMenuModels(): ModelPreset[] {
  useListedNames()
  useChosenModel()
  return menuModels()
}

/** Asks the connected service which models it offers, for the menu. */
export async function listServiceModels(): Promise<void> {
  const { endpoint, apiKey } = connectedService()
  if (isVendorEndpoint(endpoint)) return
  const answer = await hostApi.models.findService({ baseUrl: endpoint, apiKey }).catch(failure)
  if (answer.success) useListedNames.setState({ endpoint, names: answer.data.models })
}
