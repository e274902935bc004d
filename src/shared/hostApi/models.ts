import type { ModelFacts } from '../models/models'
import type { Failure, OperationResult } from '../result'

/** Which model is meant; an empty key or address means the provider's usual one. */
export interface ModelChoice {
  provider: string
  model: string
  apiKey?: string
  baseUrl?: string
  /** What the user knows better than the program's own table. */
  facts?: Pick<ModelFacts, 'contextLength' | 'answerLimit' | 'vision' | 'callsTools' | 'reasons'>
}

interface ProviderInfo {
  id: string
  name: string
  baseUrl: string
  needsKey: boolean
}

/** The service that was found at an address. */
export interface FoundService {
  /** For a `ModelChoice`: how the service is spoken to. */
  provider: string
  baseUrl: string
  /** None where the service lists none. */
  models: string[]
}

export interface ConnectionProblem extends Failure {
  /** What must be entered anew; nothing for a service that is only busy. */
  field?: 'address' | 'key' | 'model'
}

type FoundOrProblem = { success: true; data: FoundService } | ConnectionProblem

export interface ModelsApi {
  listProviders(): Promise<OperationResult<ProviderInfo[]>>
  /** Who answers at an address, and with which models. */
  findService(place: Pick<ModelChoice, 'baseUrl' | 'apiKey'>): Promise<FoundOrProblem>
  /** The same, and whether the model answers. */
  testConnection(choice: ModelChoice): Promise<FoundOrProblem>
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
