import { useEffect, useState } from 'react'
import type { DetectedConnection } from '../../../shared/hostApi/models'
import { MODEL_PRESETS } from '../../../shared/models/modelMenu'
import { sameOrigin } from '../../../shared/models/services'
import { apiKeyFor, getAiConfig, originOf, saveApiKey, type AiConfig } from '../../services/aiConfig'
import type { Choice } from './ChoiceField'
import { ENDPOINT_PRESETS } from './connections'

/** The connection as it is being edited, with what each part of the form shows and changes. */
export function useConnection() {
  const [stored] = useState(getAiConfig)
  const [endpoint, setEndpoint] = useState<Choice>({ value: stored.endpoint })
  const [model, setModel] = useState<Choice>({ value: stored.model })
  const [hasChosenModel, setChosenModel] = useState(false)
  const [typedKeys, setTypedKeys] = useState<Record<string, string>>({})
  const connections = useDetectedConnections()

  const chosen = connections?.find(({ baseUrl }) => sameOrigin(baseUrl, endpoint.value))
  const origin = originOf(endpoint.value)
  const apiKey = typedKeys[origin] ?? apiKeyFor(endpoint.value) // each service has a key of its own
  const config: AiConfig = { endpoint: endpoint.value, apiKey: apiKey.trim(), model: model.value }

  return {
    config,
    /** Also those of services that were left again for another. */
    saveTypedKeys() {
      for (const [service, key] of Object.entries(typedKeys)) saveApiKey(service, key.trim())
    },
    found: {
      connections,
      chosen,
      onChoose(connection: DetectedConnection) {
        setEndpoint({ value: connection.baseUrl.replace(/\/+$/, '') })
        if (!connection.models.includes(model.value)) setModel({ value: connection.models[0] ?? '' })
      },
    },
    endpoint: {
      options: ENDPOINT_PRESETS,
      choice: endpoint,
      onChange(choice: Choice) {
        setEndpoint(choice)
        const usualModel = ENDPOINT_PRESETS.find(({ value }) => value === choice.value)?.model
        if (usualModel && !hasChosenModel) setModel({ value: usualModel })
      },
    },
    apiKey: {
      value: apiKey,
      onChange: (key: string) => setTypedKeys({ ...typedKeys, [origin]: key }),
    },
    model: {
      options: chosen?.models.map((name) => ({ label: name, value: name })) ?? MODEL_PRESETS,
      choice: model,
      onChange(choice: Choice) {
        setModel(choice)
        setChosenModel(true)
      },
    },
  }
}

/** What this machine already offers; undefined while it is being looked for. */
function useDetectedConnections(): DetectedConnection[] | undefined {
  const [found, setFound] = useState<DetectedConnection[]>()
  useEffect(() => {
    let isWanted = true
    const show = (connections: DetectedConnection[]) => isWanted && setFound(connections)
    window.hostApi?.models.detectConnections().then(
      (answer) => show(answer.success ? answer.data : []),
      () => show([]),
    )
    return () => void (isWanted = false)
  }, [])
  return found
}
