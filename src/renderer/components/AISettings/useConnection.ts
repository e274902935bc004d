import { useEffect, useState, type Dispatch, type SetStateAction } from 'react'
import type { DetectedConnection } from '../../../shared/hostApi/models'
import { readAddress, readKey } from '../../../shared/models/address'
import { defaultModel } from '../../../shared/models/modelMenu'
import { closestModel } from '../../../shared/models/models'
import { sameOrigin } from '../../../shared/addresses'
import { serviceAt } from '../../../shared/models/services'
import type { ConnectionRequest } from '../../pageEvents'
import {
  apiKeyFor,
  hasHostedModel,
  getAiConfig,
  hostedModel,
  originOf,
  type AiConfig,
} from '../../services/models/aiConfig'
import { chosenEntry, customModelKey } from '../../services/models/customModels'
import { isVendorEndpoint } from '../../services/serverApi'
import { baseUrlIn, missingIn, withAddress, withKey, type Draft } from './draft'
import { useFoundService } from './useFoundService'

export type Connection = ReturnType<typeof useConnection>

/** The state of the connection form, and what the service returns for it. `request` has initial values. */
export function useConnection(request?: ConnectionRequest) {
  const [stored] = useState(getAiConfig)
  const [draft, setDraft] = useState(() => firstDraft(stored, request))
  const [isTypingAddress, setTypingAddress] = useState(false)
  const detected = useDetectedConnections(setDraft)

  const { address, keys } = draft
  const baseUrl = baseUrlIn(draft)
  const service = serviceAt(baseUrl)
  const isHosted = isVendorEndpoint(baseUrl)
  const key = keys[originOf(baseUrl)] ?? apiKeyFor(baseUrl) // each service has its own key
  const apiKey = readKey(key)
  const hasEnvironmentKey = detected.some((found) => found.hasKey && sameOrigin(found.baseUrl, baseUrl))
  const lacksKey = !apiKey && !hasEnvironmentKey && service?.needsKey === true

  const canAsk = baseUrl !== '' && !isHosted && !isTypingAddress && !lacksKey
  const finding = useFoundService(canAsk ? { baseUrl: address, apiKey } : undefined)
  const found = finding?.success ? finding.data : undefined
  const models = found?.models ?? []
  const forwardedTo = isHosted ? hostedModel() : undefined
  const usualModel = forwardedTo?.model ?? (isHosted ? defaultModel : (service?.usualModel ?? ''))
  const chosenModel = draft.model ?? (sameOrigin(baseUrl, stored.endpoint) ? stored.model : undefined)
  const model = (chosenModel ?? closestModel(usualModel, models) ?? usualModel).trim()
  const provider = found?.provider ?? readAddress(address)?.protocol

  const refusal = finding?.success === false ? finding : undefined
  const isEmpty = found?.provider === 'ollama' && models.length === 0
  const missingInput = missingIn({ address, baseUrl, lacksKey, model, isEmpty })
  // The model list only loads with the right key.
  const missing = missingInput?.field === 'model' ? (refusal ?? missingInput) : missingInput

  // A local server accepts any key, and a rejected key may belong to another service.
  const isKeySettled = found ? provider !== 'ollama' : refusal?.field === 'address'
  return {
    address,
    key,
    /** The connection in the form in which it is stored. */
    config: { endpoint: baseUrl, apiKey, model, provider },
    typedKeys: keys,
    isHosted,
    /** The model that the service inside the program forwards to, if that service is selected. */
    forwardedTo,
    detected,
    hasEnvironmentKey,
    models,
    /** Whether the program proposes the model, which depends on the models that the service lists. */
    isModelProposed: chosenModel === undefined,
    isAsking: canAsk && !finding,
    /** Like `isAsking`, but also true if the request starts when the address field loses the focus. */
    willAsk: (canAsk && !finding) || (isTypingAddress && baseUrl !== '' && !isHosted && !lacksKey),
    missing,
    /** The service's error message before anything is saved. */
    refusal,
    chooseAddress(address: string) {
      setDraft({ ...withAddress(draft, address, isKeySettled), model: undefined })
    },
    typeAddress(address: string) {
      setTypingAddress(true)
      setDraft(withAddress(draft, address, isKeySettled))
    },
    leaveAddress: () => setTypingAddress(false),
    typeKey: (text: string) => setDraft(withKey(draft, text)),
    setModel: (model: string) => setDraft({ ...draft, model }),
  }
}

/** Returns the current connection, so that the user can correct it. */
function firstDraft({ endpoint }: AiConfig, request?: ConnectionRequest): Draft {
  const own = request ? undefined : chosenEntry()
  if (own) {
    const { apiUrl: address, model } = own
    return { address, model, keys: { [originOf(baseUrlIn({ address }))]: customModelKey(own) } }
  }
  const canAnswer = !isVendorEndpoint(endpoint) || hasHostedModel()
  return { address: request?.address ?? (canAnswer ? endpoint : ''), model: request?.model, keys: {} }
}

/** Detects model services on this computer. The first one is selected if the form is still empty. */
function useDetectedConnections(setDraft: Dispatch<SetStateAction<Draft>>): DetectedConnection[] {
  const [connections, setConnections] = useState<DetectedConnection[]>([])
  useEffect(() => {
    void hostApi.models.detectConnections().then((result) => {
      const found = result.success ? result.data : []
      setConnections(found)
      setDraft((draft) => {
        const isEmpty = !draft.address && Object.keys(draft.keys).length === 0
        return isEmpty && found[0] ? { ...draft, address: found[0].baseUrl } : draft
      })
    })
  }, [setDraft])
  return connections
}
