/** Returns the result of an IndexedDB request as a promise. */
export function resultOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error('indexedDB request failed'))
  })
}

function committed(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error ?? new Error('indexedDB transaction aborted'))
  })
}

/** Runs `work` in one transaction. If any step fails, all changes are undone. */
export async function inTransaction<T>(
  database: IDBDatabase,
  stores: string | string[],
  mode: IDBTransactionMode,
  work: (transaction: IDBTransaction) => Promise<T>,
): Promise<T> {
  const transaction = database.transaction(stores, mode)
  const end = committed(transaction)
  end.catch(() => {}) // if `work` fails too, its error is thrown instead
  try {
    const result = await work(transaction)
    await end
    return result
  } catch (error) {
    try {
      transaction.abort()
    } catch {
      // the transaction has already ended
    }
    throw error
  }
}

/** Opens a database, and creates it or the missing stores if needed. */
export async function openWithStores(name: string, stores: string[]): Promise<IDBDatabase> {
  const database = await open(name, stores)
  if (stores.every((store) => database.objectStoreNames.contains(store))) return database
  database.close()
  return open(name, stores, database.version + 1)
}

/** Opens a database. Rejects if it doesn't exist. */
export const openExisting = (name: string): Promise<IDBDatabase> => open(name, null)

function open(name: string, stores: string[] | null, version?: number): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(name, version)
    let isGivenUp = false
    const giveUp = (error: Error | null) => {
      isGivenUp = true
      reject(error ?? new Error(`indexedDB "${name}" could not be opened`))
    }
    request.onupgradeneeded = () => {
      if (!stores) return request.transaction?.abort()
      for (const store of stores) {
        if (!request.result.objectStoreNames.contains(store)) request.result.createObjectStore(store)
      }
    }
    request.onblocked = () => giveUp(new Error(`indexedDB "${name}" is held by another window`))
    request.onerror = () => giveUp(request.error)
    request.onsuccess = () => {
      if (isGivenUp) request.result.close()
      else resolve(request.result)
    }
  })
}
