import { readAddress, readKey } from '../../../shared/models/address'
import { sameOrigin, serviceById } from '../../../shared/models/services'

/** The connection that the user's environment names. */
export function environmentConnection(): { baseUrl: string; apiKey: string } | undefined {
  const { OPENAI_API_KEY: key = '', OPENAI_BASE_URL: address = '' } = process.env
  if (!key && !address) return undefined
  const baseUrl = readAddress(address)?.baseUrl ?? serviceById('openai')?.baseUrl ?? ''
  return { baseUrl, apiKey: readKey(key) }
}

/** The environment's key, for its own service and no other. */
export function environmentKey(url: string): string {
  const connection = environmentConnection()
  return connection && sameOrigin(connection.baseUrl, readAddress(url)?.baseUrl ?? '')
    ? connection.apiKey
    : ''
}
