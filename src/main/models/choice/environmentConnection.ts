import { readAddress, readKey } from '../../../shared/models/address'
import { sameOrigin } from '../../../shared/addresses'
import { serviceById } from '../../../shared/models/services'

/** Returns the connection that is set by environment variables. */
export function environmentConnection(): { baseUrl: string; apiKey: string } | undefined {
  const { OPENAI_API_KEY: key = '', OPENAI_BASE_URL: address = '' } = process.env
  if (!key && !address) return undefined
  const baseUrl = readAddress(address)?.baseUrl ?? serviceById('openai')?.baseUrl ?? ''
  return { baseUrl, apiKey: readKey(key) }
}

/** Returns the key from the environment, but only for the service that it belongs to. */
export function environmentKey(url: string): string {
  const connection = environmentConnection()
  return connection && sameOrigin(connection.baseUrl, readAddress(url)?.baseUrl ?? '')
    ? connection.apiKey
    : ''
}
