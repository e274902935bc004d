import { isTextRecord, parseRecord } from '../../../shared/record'
import { hideKey } from '../../base/program/maskSecrets'
import type { SecretStore } from '../../storage/secrets/secretStore'
import { environmentConnection } from './environmentConnection'

/** Masks the keys of all connections, including unused ones: a command's output or a file may contain them. */
export async function hideStoredKeys(secrets: SecretStore): Promise<void> {
  const { ai_api_key: keys, hosted_model: hosted } = await secrets.all()
  const byService = parseRecord(keys) ?? {}
  const stored = isTextRecord(byService) ? Object.values(byService) : []
  const { QUORVEL_EMBEDDING_API_KEY, QUORVEL_IMAGE_API_KEY } = process.env
  const others = [environmentConnection()?.apiKey, QUORVEL_EMBEDDING_API_KEY, QUORVEL_IMAGE_API_KEY]
  for (const key of [...stored, parseRecord(hosted)?.apiKey, ...others])
    if (typeof key === 'string') hideKey(key)
}
