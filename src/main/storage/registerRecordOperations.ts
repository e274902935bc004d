/*
 * Brings the stored data up to date, then connects it to the bridge. General record operations and
 * conversations use the same store, so their changes to a file wait in the same queue.
 */
import { join } from 'node:path'
import type { Bridge } from '../bridge/bridge'
import { ConversationRecords } from './conversations/ConversationRecords'
import { MigrationRunner, recordMigrations } from './records/migrations'
import { RecordStore, registerDatabaseOperations } from './records/recordStore'
import { removeUnfinishedWrites } from './records/removeUnfinishedWrites'

/** Registers the operations for stored data that the page needs before it can show anything. */
export async function registerRecordOperations(
  bridge: Bridge,
  userData: string,
): Promise<{
  store: RecordStore
  conversations: ConversationRecords
}> {
  // Must finish before any operation is registered, so that no call meets records in the middle of
  // a migration. If it fails, nothing is registered.
  await new MigrationRunner(userData).run(recordMigrations)
  // Runs in the background, so that a long search doesn't delay the start.
  void removeUnfinishedWrites(userData)
  const store = new RecordStore(join(userData, 'database'))
  registerDatabaseOperations(bridge, store)
  const conversations = new ConversationRecords(store)
  bridge.handle('conversations', {
    list: (userId) => conversations.list(userId),
    read: (userId, id) => conversations.read(userId, id),
    readPart: (userId, id, from, to) => conversations.readPart(userId, id, from, to),
    change: (userId, change) => conversations.change(userId, change),
    takeOver: (userId, remote) => conversations.takeOver(userId, remote),
    delete: (userId, ids) => conversations.delete(userId, ids),
  })
  return { store, conversations }
}
