import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ConnectionProblem } from '../../../shared/hostApi/models'
import { readKey } from '../../../shared/models/address'
import { failure } from '../../../shared/result'
import { connectHostedModel, saveApiKey, saveAiConfig, type AiConfig } from '../../services/models/aiConfig'
import { focusEntry } from './Entry'
import type { Connection } from './useConnection'

/**
 * Tests the connection and stores it if the model responds.
 * The user can also store it without a successful test.
 */
export function useConnecting(connection: Connection, onStored: () => void) {
  const { address, config, missing, typedKeys, isAsking } = connection
  const [isTesting, setTesting] = useState(false)
  /** Whether to continue as soon as the service has listed its models, one of which is then proposed. */
  const isWaiting = useRef(false)
  const [lastProblem, setLastProblem] = useState<{ problem: ConnectionProblem; config: string }>()
  const isOpen = useIsOpen()
  const { endpoint, apiKey, model, provider = 'openai' } = config
  const entered = JSON.stringify([endpoint, apiKey, model])
  const problem = lastProblem?.config === entered ? lastProblem.problem : undefined

  const store = (found: Partial<AiConfig> = {}) => {
    // Includes keys for services that aren't selected any more.
    for (const [service, key] of Object.entries(typedKeys)) saveApiKey(service, readKey(key))
    saveAiConfig({ ...config, ...found })
    connectHostedModel({ ...config, ...found })
    onStored()
  }
  const showProblem = (problem: ConnectionProblem) => {
    setLastProblem({ problem, config: entered })
    if (problem.field) focusEntry(problem.field)
  }
  const test = async () => {
    if (missing) {
      setTesting(false)
      return showProblem(missing)
    }
    setTesting(true)
    const result = await hostApi.models
      .testConnection({ provider, baseUrl: address, apiKey, model })
      .catch(failure)
    if (!isOpen.current) return // the dialog was closed
    setTesting(false)
    if (result.success) store({ endpoint: result.data.baseUrl, provider: result.data.provider })
    else showProblem(result)
  }
  const testAgain = useEffectEvent(test)
  useEffect(() => {
    if (isAsking || !isWaiting.current) return
    isWaiting.current = false
    void testAgain()
  }, [isAsking])
  const connect = () => {
    const mayWait = missing ? missing.field === 'model' : connection.isModelProposed
    if (!mayWait || !connection.willAsk) return void test()
    connection.leaveAddress()
    isWaiting.current = true
    setTesting(true)
  }
  return { isTesting, problem, connect, store: () => store() }
}

function useIsOpen() {
  const isOpen = useRef(true)
  useEffect(() => {
    isOpen.current = true
    return () => void (isOpen.current = false)
  }, [])
  return isOpen
}
