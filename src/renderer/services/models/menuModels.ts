import { create } from 'zustand'
import { sameOrigin } from '../../../shared/addresses'
import { builtInModels, type ModelPreset } from '../../../shared/models/modelMenu'
import { serviceAt } from '../../../shared/models/services'
import { failure } from '../../../shared/result'
import { isVendorEndpoint } from '../serverApi'
import { connectedService } from './aiConfig'
import { useChosenModel } from './chosenModel'
import { customModels } from './customModels'

/**
 * Limits the menu, because some services offer hundreds of models. The others can be found in the connection dialog.
 */
const MAX_LISTED = 30

/** The names of the models that a service has listed. */
const useListedNames = create<{ endpoint: string; names: string[] }>()(() => ({ endpoint: '', names: [] }))

/**
 * Returns the models of the menu: the built-in ones, and those that the connected service offers besides them. Built-in
 * models that it doesn't list any more are left out, and so are those that the user has added with settings of their own.
 */
export function menuModels(): ModelPreset[] {
  const { endpoint, model } = connectedService()
  if (isVendorEndpoint(endpoint)) return builtInModels
  const provider = serviceAt(endpoint)?.id ?? 'custom'
  const listed = useListedNames.getState()
  const names = listed.endpoint === endpoint ? listed.names : []
  const offered = new Set([model, ...names])
  const builtIn = builtInModels.filter(
    (each) => each.provider !== provider || names.length === 0 || offered.has(each.id),
  )
  const shown = new Set([
    ...builtIn.flatMap((each) => (each.provider === provider ? each.id : [])),
    ...customModels().flatMap((entry) => (sameOrigin(entry.apiUrl, endpoint) ? entry.model : [])),
  ])
  const others = [...offered].filter((name) => !shown.has(name)).slice(0, MAX_LISTED)
  return [
    ...builtIn,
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
