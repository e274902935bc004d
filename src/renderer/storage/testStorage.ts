/*
 * Backs localStorage and IndexedDB with maps in memory, so that storage code can run in vitest
 * without a browser. A profile owns these maps, and they outlive the windows opened on it, because
 * opening a window only resets the modules and replaces some globals. Opening a database and
 * running a transaction both answer through timers, so callers set their handlers right after the
 * call. Tests wait for that work with `written` before they look at the result.
 */
import { vi } from 'vitest'

type Stores = Map<string, Map<IDBValidKey, unknown>>
interface Database {
  version: number
  stores: Stores
  /** Resolves when the last transaction has ended. */
  last: Promise<void>
}

/**
 * Creates an empty browser profile for tests: localStorage,
 * IndexedDB, and windows that receive each other's changes.
 */
export function createTestStorage() {
  const databases = new Map<string, Database>()
  const plain = new Map<string, string>()
  const failures = { open: false }

  const localStorage = {
    get length() {
      return plain.size
    },
    key: (index: number) => [...plain.keys()][index] ?? null,
    getItem: (key: string) => plain.get(key) ?? null,
    setItem: (key: string, text: string) => void plain.set(key, text),
    removeItem: (key: string) => void plain.delete(key),
  }
  const indexedDB = {
    databases: () => Promise.resolve([...databases].map(([name, { version }]) => ({ name, version }))),
    deleteDatabase: (name: string) => void databases.delete(name),
    open: (name: string, version?: number) => open(databases, name, version, failures),
  }
  const activate = () => {
    vi.stubGlobal('localStorage', localStorage)
    vi.stubGlobal('indexedDB', indexedDB)
  }
  activate()

  return {
    plain,
    /** Uses this profile for the windows that are opened next. */
    activate,
    /** While `open` is set, no database can be opened. */
    failures,
    names: () => [...databases.keys()],
    put(name: string, store: string, records: Record<string, unknown>, version = 1) {
      // The version counts only if the database is created here. The records replace the whole
      // store outside any transaction, so a transaction that is already running would overwrite
      // them with its draft.
      const database = databases.get(name) ?? { version, stores: new Map(), last: Promise.resolve() }
      databases.set(name, database)
      database.stores.set(store, new Map(Object.entries(structuredClone(records))))
    },
    /**
     * Waits for pending writes. Counts event loop turns instead
     * of time, so that it also works on a slow machine.
     */
    async written() {
      // A transaction takes one turn to start and one per request, so two puts take three turns.
      for (let turn = 0; turn < 50; turn++) await pause()
    },
    read: (name: string, store: string, key: string) => databases.get(name)?.stores.get(store)?.get(key),
  }
}

/** Opens another window of the same profile by loading the modules again. */
export function openTestWindow(): EventTarget {
  // Only modules imported after this call start with fresh state, so tests have to import the code
  // dynamically.
  vi.resetModules()
  const target = new EventTarget()
  vi.stubGlobal('window', target)
  vi.stubGlobal('location', { search: '' })
  // Grants every lock at once, whether or not another holder still has it.
  const request = async (_name: string, _options: object, hold: (lock: object) => unknown) => hold({})
  vi.stubGlobal('navigator', { locks: { request } })
  return target
}

function open(
  databases: Map<string, Database>,
  name: string,
  version: number | undefined,
  failures: { open: boolean },
) {
  const request = { result: undefined as unknown, error: null as Error | null, transaction: {} } as Record<
    string,
    unknown
  >
  const call = (event: string) => (request[event] as (() => void) | undefined)?.()
  // The delay lets the caller set its handlers first. `failures` is read when the timer fires, not
  // when `open` is called.
  setTimeout(() => {
    const existing = databases.get(name)
    // If version 2 exists, asking for 1 fails, asking for 2 or for none opens it unchanged, and
    // asking for 3 upgrades it.
    const wanted = version ?? existing?.version ?? 1
    if (failures.open || (existing && wanted < existing.version)) return call('onerror')
    // Version 0 sends a new database through the upgrade. It is registered only afterwards, so an
    // aborted creation leaves none behind.
    const database = existing ?? { version: 0, stores: new Map(), last: Promise.resolve() }
    request.result = connectionTo(database)
    if (wanted > database.version) {
      let isAborted = false
      request.transaction = { abort: () => (isAborted = true) }
      call('onupgradeneeded')
      if (isAborted) return call('onerror')
      database.version = wanted
      databases.set(name, database)
    }
    call('onsuccess')
  })
  return request
}

const connectionTo = (database: Database) => ({
  get version() {
    return database.version
  },
  get objectStoreNames() {
    return Object.assign([...database.stores.keys()], {
      contains: (store: string) => database.stores.has(store),
    })
  },
  createObjectStore: (store: string) => void database.stores.set(store, new Map()),
  close: () => {},
  transaction: () => beginTransaction(database),
})

/**
 * Starts a transaction after the previous one has ended. It
 * works on a copy, which replaces the stores at the end.
 */
function beginTransaction(database: Database) {
  const waiting: (() => void)[] = []
  let draft: Stores
  let isAborted = false
  const transaction = {
    error: null,
    oncomplete: () => {},
    onabort: () => {},
    abort: () => {
      isAborted = true
      // Drops the requests that haven't run yet, which also ends the loop below.
      waiting.length = 0
    },
    commit: () => {},
    objectStore: (store: string) => {
      const ask = (work: (records: Map<IDBValidKey, unknown>) => unknown) => {
        const request = { result: undefined as unknown, onsuccess: () => {} }
        waiting.push(() => {
          // The clone keeps callers from changing stored records through a result.
          request.result = structuredClone(work(draft.get(store) ?? new Map()))
          request.onsuccess()
        })
        return request
      }
      return {
        transaction,
        get: (key: IDBValidKey) => ask((records) => records.get(key)),
        getKey: (key: IDBValidKey) => ask((records) => (records.has(key) ? key : undefined)),
        getAll: () => ask((records) => [...records.values()]),
        getAllKeys: () => ask((records) => [...records.keys()]),
        clear: () => ask((records) => records.clear()),
        delete: (key: IDBValidKey) => ask((records) => void records.delete(key)),
        put: (value: unknown, key: IDBValidKey) => {
          // Cloned during the call, because the request runs later and the caller may have changed
          // the value by then.
          const kept = structuredClone(value)
          return ask((records) => void records.set(key, kept))
        },
      }
    },
  }
  database.last = database.last.then(async () => {
    // Copied only once the previous transaction has ended, so that its writes are included.
    // Copying the maps is enough, because records are replaced and never changed in place.
    draft = new Map([...database.stores].map(([name, records]) => [name, new Map(records)]))
    await pause()
    // A success handler may queue further requests, so the transaction ends only when a turn has
    // passed and the queue is still empty.
    for (let work = waiting.shift(); work; work = waiting.shift()) {
      work()
      await pause()
    }
    if (isAborted) return transaction.onabort()
    database.stores = draft
    transaction.oncomplete()
  })
  return transaction
}

/**
 * A timer rather than a resolved promise, so that promise callbacks already waiting run first.
 */
const pause = () => new Promise((resolve) => setTimeout(resolve))
