import { useSyncExternalStore } from 'react'
import type { ModelChoice } from '../../../shared/hostApi/models'
import { builtInModels, type ModelPreset } from '../../../shared/models/modelMenu'
import { sameOrigin } from '../../../shared/addresses'
import { serviceById } from '../../../shared/models/services'
import {
  apiKeyFor,
  hasHostedModel,
  connectedService,
  connectHostedModel,
  getAiConfig,
  isHostedModelMissing,
  isServiceInProgram,
  saveAiConfig,
  type AiConfig,
} from './aiConfig'
import {
  chosenCustomModel,
  chosenEntry,
  type CustomModelEntry,
  customModels,
  factsOf,
  modelOfEntry,
} from './customModels'
import { isVendorEndpoint, SERVER_URL } from '../serverApi'
import { sendPageEvent } from '../../pageEvents'
import { onProtectedChange } from '../../storage/protectedStorage'
import { subscribeSettings } from '../../storage/settingsDb'

/** Returns the selected model and its connection; null if nothing is connected. */
export function chosenModel(): ModelChoice | null {
  const own = chosenEntry()
  if (own) return modelOfEntry(own)
  if (chosenCustomModel()) return null
  const connection = getAiConfig()
  if (isVendorEndpoint(connection.endpoint) && isHostedModelMissing()) return null
  const entry = entryOf(connection)
  return { ...modelOfConnection(connection), ...(entry && { facts: factsOf(entry) }) }
}

/** Returns the custom model that is the same as the connected one, so that what the user has set for it applies. */
const entryOf = ({ endpoint, model }: AiConfig): CustomModelEntry | undefined =>
  customModels().find((entry) => entry.model === model && sameOrigin(entry.apiUrl, endpoint))

/** Returns whether the selected model's service can search the web. */
export const canSearch = (): boolean =>
  !isServiceInProgram() && isVendorEndpoint(chosenModel()?.baseUrl ?? '')

/** Returns the model of a connection. */
export const modelOfConnection = ({
  provider = 'openai',
  model,
  apiKey,
  endpoint,
}: AiConfig): ModelChoice => ({
  provider,
  model,
  apiKey,
  baseUrl: endpoint,
})

/** Returns the message that asks the user to connect a model. */
export function noModelMessage(): string {
  const missing = chosenCustomModel()?.model
  const reason = missing ? `模型 ${missing} 已经删除` : '还没有连接模型'
  return `${reason}：选一个服务，粘贴它的 API Key，保存后就能发送。你写的内容还留在输入框里。`
}

/** Returns what the page shows about the selected model. */
export function useChosenModel() {
  useSyncExternalStore(subscribe, () => JSON.stringify([chosenModel(), chosenCustomModel(), customModels()]))
  const chosen = chosenModel()
  const own = chosenCustomModel()
  const id = own?.model ?? chosen?.model ?? ''
  const entry = own ? chosenEntry() : entryOf(getAiConfig())
  return {
    id,
    label: entry?.name ?? builtInModels.find((model) => model.id === id)?.name ?? id,
    entry,
    /** Whether any model is available. */
    isConnected: Boolean(chosen ?? own),
    /** Whether the selected custom model has been deleted. */
    isMissing: chosen === null,
    isChosen: (model: ModelPreset) =>
      !own && chosen?.model === model.id && connectionTo(model)?.endpoint === chosen.baseUrl,
  }
}

function subscribe(listener: () => void): () => void {
  const stops = [subscribeSettings(listener), onProtectedChange(listener)]
  return () => stops.forEach((stop) => stop())
}

/** Returns the connection for a model of the menu; undefined if its service still needs a key. */
export function connectionTo({ id, provider, isFromService }: ModelPreset): AiConfig | undefined {
  const connected = connectedService()
  const service = serviceById(provider)
  const { baseUrl = '', protocol } = service ?? {}
  if (isFromService || sameOrigin(baseUrl, connected.endpoint)) return { ...connected, model: id }
  const apiKey = apiKeyFor(baseUrl)
  if (apiKey) return { endpoint: baseUrl, apiKey, model: id, provider: protocol }
  const isHosted = id === 'auto' || (service?.hostedPath !== undefined && !isServiceInProgram())
  return isHosted && hasHostedModel()
    ? { endpoint: SERVER_URL, apiKey: '', model: id, provider: id === 'auto' ? id : undefined }
    : undefined
}

/** Selects a model. If its service has no key yet, the user is asked for one first. */
export function chooseModel(model: ModelPreset): void {
  const connection = connectionTo(model)
  if (connection) {
    saveAiConfig(connection)
    return connectHostedModel(connection)
  }
  const { name = '', baseUrl: address } = serviceById(model.provider) ?? {}
  sendPageEvent('model:connect', {
    reason: `要用 ${model.name}，请先粘贴 ${name} 的 API Key。`,
    address,
    model: model.id,
  })
}
