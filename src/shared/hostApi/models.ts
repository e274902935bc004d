import type { OperationResult } from '../result'

/** Which model is meant; an empty key or address means the provider's usual one. */
export interface ModelChoice {
  provider: string
  model: string
  apiKey?: string
  baseUrl?: string
}

interface ProviderInfo {
  id: string
  name: string
  baseUrl: string
  needsKey: boolean
}

export interface ModelsApi {
  listProviders(): Promise<OperationResult<ProviderInfo[]>>
  testConnection(choice: ModelChoice): Promise<OperationResult>
  countTokens(request: { text: string; model?: string }): Promise<OperationResult<number>>
  /** Connections that this machine already has: a running Ollama, or addresses and keys in the environment. */
  detectConnections(): Promise<OperationResult<DetectedConnection[]>>
}

export interface DetectedConnection {
  provider: string
  label: string
  baseUrl: string
  models: string[]
  /** A key stands in the environment; the main process fills it in when the connection is used. */
  hasKey: boolean
}
