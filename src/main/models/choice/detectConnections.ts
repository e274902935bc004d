/*
 * Looks for a local Ollama and for a connection in the environment at the same time, and lists
 * Ollama first. A failed `findService` is caught in each search, so it can't spoil the result of
 * the other.
 */
import type { DetectedConnection } from '../../../shared/hostApi/models'
import { serviceById } from '../../../shared/models/services'
import { environmentConnection } from './environmentConnection'
import { findService } from './findService'

/** Finds connections that already exist on this machine. The key from the environment is never returned. */
export async function detectConnections(): Promise<DetectedConnection[]> {
  const found = await Promise.all([findOllama(), findEnvironmentConnection()])
  return found.filter((connection) => connection !== undefined)
}

async function findOllama(): Promise<DetectedConnection | undefined> {
  const { baseUrl } = serviceById('ollama')!
  const { models } = await findService({ baseUrl }).catch(() => ({ models: [] })) // usually, none is running
  // An Ollama without models is left out as well, since there would be nothing to choose.
  if (models.length === 0) return undefined
  return { provider: 'ollama', label: 'Ollama（本机）', baseUrl, models, hasKey: false }
}

async function findEnvironmentConnection(): Promise<DetectedConnection | undefined> {
  const connection = environmentConnection()
  if (!connection) return undefined
  const { baseUrl, apiKey } = connection
  // Unlike Ollama, this connection is kept when its service doesn't answer, with an empty list of
  // models.
  const found = await findService({ baseUrl }).catch(() => ({ provider: 'openai', baseUrl, models: [] }))
  return { ...found, label: '环境变量中的连接', hasKey: apiKey !== '' }
}
