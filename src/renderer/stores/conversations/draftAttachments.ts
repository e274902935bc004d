import type { ChatAttachment } from '../../../shared/conversation'
import { currentUserKey } from '../../services/session/currentUserKey'
import { storeWithRetry } from '../../storage/storeWithRetry'

const COLLECTION = 'draft_attachments'

const recordId = (draft: string) => `${currentUserKey()}/${draft}`

/** Returns the stored attachments of one of the signed-in user's drafts. */
export async function readDraftAttachments(draft: string): Promise<ChatAttachment[]> {
  const record = await hostApi.database.findById(COLLECTION, recordId(draft))
  return (record?.files as ChatAttachment[] | undefined) ?? []
}

/** Stores the attachments of a draft, so that they survive a restart, as its text does. */
export function storeDraftAttachments(draft: string, files: ChatAttachment[]): void {
  const [id, userId] = [recordId(draft), currentUserKey()]
  storeWithRetry(`attachments ${id}`, () =>
    files.length > 0
      ? hostApi.database.create(COLLECTION, { id, userId, files }, [])
      : hostApi.database.delete(COLLECTION, id),
  )
}

/** Deletes the attachments of all drafts of a user. */
export async function removeDraftAttachmentsOf(userId: string): Promise<void> {
  const { items } = await hostApi.database.findAll(COLLECTION, { filters: { userId }, fields: [] })
  await Promise.all(items.map(({ id }) => hostApi.database.delete(COLLECTION, id)))
}
