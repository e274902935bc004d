import { sameOrigin, serviceById } from '../../../shared/models/services'

/** The connection that the user's environment names. */
export function environmentConnection(): { baseUrl: string; apiKey: string } | undefined {
  const { OPENAI_API_KEY: apiKey = '', OPENAI_BASE_URL: baseUrl = '' } = process.env
  if (!apiKey && !baseUrl) return undefined
  return { baseUrl: baseUrl || (serviceById('openai')?.baseUrl ?? ''), apiKey }
}

/** The environment's key, for its own service and no other. */
export function environmentKey(url: string): string {
  const connection = environmentConnection()
  return connection && sameOrigin(connection.baseUrl, url) ? connection.apiKey : ''
}
