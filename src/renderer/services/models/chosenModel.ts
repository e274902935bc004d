import { useSyncExternalStore } from 'react'
import type { ModelChoice } from '../../../shared/hostApi/models'
import { builtInModels, type ModelPreset } from '../../../shared/models/modelMenu'
import { sameOrigin, serviceById } from '../../../shared/models/services'
import {
  apiKeyFor,
  canHostAnswer,
  connectedService,
  connectHostedModel,
  getAiConfig,
  isHostedModelMissing,
  isServiceOwn,
  saveAiConfig,
  type AiConfig,
} from './aiConfig'
import { choiceOf, chosenCustomModel, chosenEntry, customModels } from './customModels'
import { isVendorEndpoint, SERVER_URL } from '../serverApi'
import { sendPageEvent } from '../../pageEvents'
import { onProtectedChange } from '../../storage/protectedStorage'
import { subscribeSettings } from '../../storage/settingsDb'

/** The model that answers, and how it is reached; none while nothing is connected. */
export function chosenModel(): ModelChoice | null {
  const own = chosenEntry()
  if (own) return choiceOf(own)
  if (chosenCustomModel()) return null
  const connection = getAiConfig()
  return isVendorEndpoint(connection.endpoint) && isHostedModelMissing() ? null : choiceOver(connection)
}

/** Whether the service that answers can look things up: others only know what their model has learnt. */
export const canSearch = (): boolean => !isServiceOwn() && isVendorEndpoint(chosenModel()?.baseUrl ?? '')

/** The model that a connection leads to. */
export const choiceOver = ({ provider = 'openai', model, apiKey, endpoint }: AiConfig): ModelChoice => ({
  provider,
  model,
  apiKey,
  baseUrl: endpoint,
})

/** What the dialog that connects one says to whoever wanted to send something. */
export function whyNoModel(): string {
  const missing = chosenCustomModel()?.model
  const reason = missing ? `模型 ${missing} 已经删除` : '还没有连接模型'
  return `${reason}：选一个服务，粘贴它的 API Key，保存后就能发送。你写的内容还留在输入框里。`
}

/** What the page shows of the choice. */
export function useChoice() {
  useSyncExternalStore(subscribe, () => JSON.stringify([chosenModel(), chosenCustomModel(), customModels()]))
  const chosen = chosenModel()
  const own = chosenCustomModel()
  const id = own?.model ?? chosen?.model ?? ''
  const entry = chosenEntry()
  return {
    id,
    label: entry?.name ?? builtInModels.find((model) => model.id === id)?.name ?? id,
    entry,
    /** Whether there is anything to choose from. */
    isConnected: Boolean(chosen ?? own),
    /** The chosen entry was removed. */
    isMissing: chosen === null,
    isChosen: (model: ModelPreset) =>
      !own && chosen?.model === model.id && connectionTo(model)?.endpoint === chosen.baseUrl,
  }
}

function subscribe(listener: () => void): () => void {
  const stops = [subscribeSettings(listener), onProtectedChange(listener)]
  return () => stops.forEach((stop) => stop())
}

/** How a model of the menu is reached; nothing while its service wants a key. */
export function connectionTo({ id, provider, isBuiltIn }: ModelPreset): AiConfig | undefined {
  const connected = connectedService()
  const service = serviceById(provider)
  const { baseUrl = '', protocol } = service ?? {}
  if (!isBuiltIn || sameOrigin(baseUrl, connected.endpoint)) return { ...connected, model: id }
  const apiKey = apiKeyFor(baseUrl)
  if (apiKey) return { endpoint: baseUrl, apiKey, model: id, provider: protocol }
  const isHosted = id === 'auto' || (service?.hostedPath !== undefined && !isServiceOwn())
  return isHosted && canHostAnswer()
    ? { endpoint: SERVER_URL, apiKey: '', model: id, provider: id === 'auto' ? id : undefined }
    : undefined
}

/** From now on this model answers. Without a key for its service, one is asked for first. */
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
