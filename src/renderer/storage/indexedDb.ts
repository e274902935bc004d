/** Settles with what a request of an indexed database answers. */
export function answerOf<T>(request: IDBRequest<T>): Promise<T> {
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

/** Runs `work` in one transaction. Nothing of it is kept when any step fails. */
export async function inTransaction<T>(
  database: IDBDatabase,
  stores: string | string[],
  mode: IDBTransactionMode,
  work: (transaction: IDBTransaction) => Promise<T>,
): Promise<T> {
  const transaction = database.transaction(stores, mode)
  const end = committed(transaction)
  end.catch(() => {}) // told by `work` first when it fails itself
  try {
    const result = await work(transaction)
    await end
    return result
  } catch (error) {
    try {
      transaction.abort()
    } catch {
      // it has ended already
    }
    throw error
  }
}

/** Opens a database at whatever version it has, made or extended so that it has all these stores. */
export async function openWithStores(name: string, stores: string[]): Promise<IDBDatabase> {
  const database = await open(name, stores)
  if (stores.every((store) => database.objectStoreNames.contains(store))) return database
  database.close()
  return open(name, stores, database.version + 1)
}

/** Rejects when there is no such database. */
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
