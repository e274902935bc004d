import { inTransaction, openWithStores } from './indexedDb'
import { migrateLegacyStorage } from './migrateLegacyStorage'

interface PageDatabase {
  /** Runs `work` in one transaction. Rejects without any change if the database can't be used. */
  run<T>(mode: IDBTransactionMode, work: (store: IDBObjectStore) => Promise<T>): Promise<T>
}

/**
 * Returns an object store of the page, opened on first use. With `openLimitMs`, calls reject if opening takes
 * longer, and later calls reject at once until the database has opened.
 */
export function pageDatabase(name: string, storeName: string, openLimitMs?: number): PageDatabase {
  let connection: Promise<IDBDatabase> | undefined
  let isLate = false

  async function connect(): Promise<IDBDatabase> {
    await migrateLegacyStorage()
    const database = await openWithStores(name, [storeName])
    isLate = false
    const forget = () => (connection = undefined)
    database.onclose = forget
    database.onversionchange = () => {
      database.close() // another page needs to upgrade the database
      forget()
    }
    return database
  }

  function opened(): Promise<IDBDatabase> {
    connection ??= connect().catch((error: unknown) => {
      connection = undefined
      throw error
    })
    if (openLimitMs === undefined) return connection
    return withinLimit(connection, isLate ? 0 : openLimitMs, () => (isLate = true))
  }

  return {
    run: async (mode, work) =>
      inTransaction(await opened(), storeName, mode, (transaction) =>
        work(transaction.objectStore(storeName)),
      ),
  }
}

function withinLimit<T>(work: Promise<T>, limitMs: number, onLate: () => void): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      onLate()
      reject(new Error('indexedDB open timeout'))
    }, limitMs)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
