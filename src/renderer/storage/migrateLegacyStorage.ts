import { resultOf, inTransaction, openExisting, openWithStores } from './indexedDb'

/** Old prefixes of localStorage keys and their replacements. The first match counts. */
const LEGACY_KEY_PREFIXES = [
  ['mervane_', 'quorvel_'],
  ['mervane.', 'quorvel.'],
  ['rzd_', 'quorvel_'],
] as const

interface LegacyDatabase {
  former: string
  current: string
  /** Merges the values if both databases have the key; without this function, the current value is kept. */
  merge?: (current: unknown, former: unknown) => unknown
}

const LEGACY_DATABASES: LegacyDatabase[] = [
  { former: 'rzd_chat_db', current: 'quorvel_chat_db', merge: mergeConversationLists },
  { former: 'rzd_settings_db', current: 'quorvel_settings_db' },
  { former: 'rzd_markdown_cache', current: 'quorvel_markdown_cache' },
]

let migration: Promise<void> | undefined

/**
 * Moves data of earlier versions to the current names. Never rejects; what can't be moved is tried again at
 * the next start. Must be awaited before a page database is opened.
 */
export function migrateLegacyStorage(): Promise<void> {
  migration ??= migrate()
  return migration
}

async function migrate(): Promise<void> {
  try {
    renameStorageKeys(localStorage)
  } catch {
    // localStorage is missing or full; the next start tries again
  }
  let existing: (string | undefined)[]
  try {
    existing = (await indexedDB.databases()).map((database) => database.name)
  } catch {
    return // this browser has no IndexedDB
  }
  for (const row of LEGACY_DATABASES) {
    if (existing.includes(row.former)) await moveDatabase(row).catch(() => {})
  }
}

function renameStorageKeys(storage: Storage): void {
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '')
  for (const key of keys) {
    const prefixes = LEGACY_KEY_PREFIXES.find(([former]) => key.startsWith(former))
    if (!prefixes) continue
    const currentKey = prefixes[1] + key.slice(prefixes[0].length)
    const value = storage.getItem(key)
    if (value !== null && storage.getItem(currentKey) === null) storage.setItem(currentKey, value)
    storage.removeItem(key)
  }
}

async function moveDatabase({ former, current, merge }: LegacyDatabase): Promise<void> {
  const records = await readAll(former)
  if (records.length > 0) {
    const stores = [...new Set(records.map((record) => record.store))]
    const database = await openWithStores(current, stores)
    try {
      await inTransaction(database, stores, 'readwrite', async (transaction) => {
        for (const { store, key, value } of records) {
          const target = transaction.objectStore(store)
          const present: unknown = await resultOf(target.get(key))
          if (present === undefined) target.put(value, key)
          else if (merge) target.put(merge(present, value), key)
        }
      })
    } finally {
      database.close()
    }
  }
  indexedDB.deleteDatabase(former)
}

async function readAll(name: string): Promise<{ store: string; key: IDBValidKey; value: unknown }[]> {
  const database = await openExisting(name)
  try {
    const stores = [...database.objectStoreNames]
    if (stores.length === 0) return []
    return await inTransaction(database, stores, 'readonly', async (transaction) => {
      const records = []
      for (const store of stores) {
        const source = transaction.objectStore(store)
        const [keys, values] = await Promise.all([resultOf(source.getAllKeys()), resultOf(source.getAll())])
        records.push(...keys.map((key, index) => ({ store, key, value: values[index] as unknown })))
      }
      return records
    })
  } finally {
    database.close()
  }
}

function mergeConversationLists(current: unknown, former: unknown): unknown {
  if (!Array.isArray(current) || !Array.isArray(former)) return current
  const known = new Set(current.map((conversation: { id: string }) => conversation.id))
  return [...current, ...former.filter((conversation: { id: string }) => !known.has(conversation.id))]
}

void migrateLegacyStorage()
