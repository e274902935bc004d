import { isRecord, type JsonRecord } from '../../shared/record'
import { readReply } from './cloudReply'
import { authorizedFetch } from './serverApi'

/** Returns the list at a URL of the cloud service; undefined if the request fails. */
export async function fetchRecords(url: string): Promise<JsonRecord[] | undefined> {
  const reply = await authorizedFetch(url)
    .then(readReply)
    .catch(() => null)
  return reply?.success && Array.isArray(reply.data) ? reply.data.filter(isRecord) : undefined
}
