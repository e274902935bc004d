import { isRecord, type JsonRecord } from '../../shared/record'
import { readReply } from './cloudReply'
import { authorizedFetch } from './serverApi'

/** The list that the cloud service has at an address; nothing when it can't be asked or refuses. */
export async function fetchRecords(url: string): Promise<JsonRecord[] | undefined> {
  const reply = await authorizedFetch(url)
    .then(readReply)
    .catch(() => null)
  return reply?.success && Array.isArray(reply.data) ? reply.data.filter(isRecord) : undefined
}
