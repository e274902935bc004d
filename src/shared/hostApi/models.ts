import type { ModelFacts } from '../models/models'
import type { Failure, OperationResult } from '../result'

/** Identifies a model. Without a key or address, the provider's default is used. */
export interface ModelChoice {
  provider: string
  model: string
  apiKey?: string
  baseUrl?: string
  /** Model properties that the user has entered. They override the program's own table. */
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
  /** The provider for a `ModelChoice`, which determines the protocol. */
  provider: string
  baseUrl: string
  /** Empty when the service doesn't list its models. */
  models: string[]
}

export interface ConnectionProblem extends Failure {
  /** The input field that the user has to correct; absent when the service is only busy. */
  field?: 'address' | 'key' | 'model'
}

type FoundOrProblem = { success: true; data: FoundService } | ConnectionProblem

export interface ModelsApi {
  listProviders(): Promise<OperationResult<ProviderInfo[]>>
  /** Detects which service is behind an address, and lists its models. */
  findService(place: Pick<ModelChoice, 'baseUrl' | 'apiKey'>): Promise<FoundOrProblem>
  /** Like `findService`, and also checks that the model answers. */
  testConnection(choice: ModelChoice): Promise<FoundOrProblem>
  /** Returns how many tokens a model takes, as its user, its service or the program know it; undefined if none does. */
  contextLength(choice: ModelChoice): Promise<number | undefined>
  countTokens(request: { text: string; model?: string }): Promise<OperationResult<number>>
  /**
   * Returns connections that this machine already offers: a running Ollama, or addresses and keys in environment
   * variables.
   */
  detectConnections(): Promise<OperationResult<DetectedConnection[]>>
}

export interface DetectedConnection {
  provider: string
  label: string
  baseUrl: string
  models: string[]
  /** An environment variable contains a key. The main process adds it when the connection is used. */
  hasKey: boolean
}
