import type { DetectedConnection } from '../../../shared/hostApi/models'
import { serviceById } from '../../../shared/models/services'
import { isRecord, type JsonRecord } from '../../../shared/record'
import { environmentConnection } from './environmentConnection'

/** Connections that this machine already has. The environment's key stays here. */
export async function detectConnections(): Promise<DetectedConnection[]> {
  const found = await Promise.all([findOllama(), findEnvironmentConnection()])
  return found.filter((connection) => connection !== undefined)
}

async function findOllama(): Promise<DetectedConnection | undefined> {
  const baseUrl = serviceById('ollama')?.baseUrl ?? ''
  const answer = await fetchJson(`${baseUrl}/api/tags`, {}, 1_500)
  const models = namesIn(answer?.models, 'name')
  return models.length > 0
    ? { provider: 'ollama', label: 'Ollama（本机）', baseUrl, models, hasKey: false }
    : undefined
}

async function findEnvironmentConnection(): Promise<DetectedConnection | undefined> {
  const connection = environmentConnection()
  if (!connection) return undefined
  const { baseUrl, apiKey } = connection
  const headers: Record<string, string> = apiKey ? { Authorization: `Bearer ${apiKey}` } : {}
  const answer = await fetchJson(`${baseUrl.replace(/\/+$/, '')}/models`, headers, 4_000)
  return {
    provider: 'openai',
    label: '环境变量中的连接',
    baseUrl,
    models: namesIn(answer?.data, 'id').filter((name) => !otherPurpose.test(name)),
    hasKey: apiKey !== '',
  }
}

/** Models that don't chat. */
const otherPurpose =
  /embed|whisper|tts|dall-e|moderation|image|audio|realtime|transcribe|davinci|babbage|sora/i

function namesIn(list: unknown, field: string): string[] {
  if (!Array.isArray(list)) return []
  return list.flatMap((item: unknown) => {
    const name = isRecord(item) ? item[field] : undefined
    return typeof name === 'string' ? [name] : []
  })
}

/** Nothing when no such service answers, which is the usual case. */
async function fetchJson(
  url: string,
  headers: Record<string, string>,
  timeoutMs: number,
): Promise<JsonRecord | undefined> {
  try {
    const response = await fetch(url, { headers, redirect: 'error', signal: AbortSignal.timeout(timeoutMs) })
    const value: unknown = response.ok ? await response.json() : undefined
    return isRecord(value) ? value : undefined
  } catch {
    return undefined
  }
}
