/*
 * Answers queries and applies changes to named collections of records, and offers both over the
 * bridge. A call goes to the store, which finds or creates the repository for the name, and from
 * there to the files in one of two layouts. Changes and reads of single records wait in the
 * repository's queue, while queries over a whole collection read at once. Since each repository
 * has its own queue, all writers of a folder must share one store.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { RecordPage, RecordQuery, StoredRecord } from '../../../shared/hostApi/database'
import type { Bridge } from '../../bridge/bridge'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { RecordArray, RecordFolder, type RecordFiles } from './recordFiles'

/** Collections with large records that change often, so each record has its own file. */
export const folderCollections = [
  'agent_tasks',
  'agent_checkpoints',
  'conversations',
  'draft_attachments',
  'settings',
  'unsaved_texts',
  'withdrawn_messages',
]

/** The records of one collection. Changes of the same file run one after another, so that none is lost. */
export class Repository {
  private readonly queue = new KeyedQueue()

  constructor(private readonly files: RecordFiles) {}

  /**
   * Doesn't wait for changes in progress. A record must match every filter by deep equality, so a
   * filter value of undefined matches records without that field.
   */
  async findAll(query: RecordQuery = {}): Promise<RecordPage> {
    const filters = Object.entries(query.filters ?? {})
    const matching = (await this.files.all()).filter((record) =>
      filters.every(([field, value]) => isDeepStrictEqual(record[field], value)),
    )
    const total = matching.length
    const offset = Math.max(0, query.offset ?? 0)
    // Without a limit the rest is returned: with 5 matches and offset 2, the slice from 2 to 7
    // holds the last 3. Negative numbers count as 0.
    const limit = Math.max(0, query.limit ?? total)
    const page = sorted(matching, query.sort ?? []).slice(offset, offset + limit)
    const { fields } = query
    const items = fields ? page.map((record) => withOnly(record, fields)) : page
    return { items, total, offset, limit }
  }

  /** Returns a record after all earlier changes are stored. */
  findById(id: string): Promise<StoredRecord | null> {
    return this.inTurn(id, async () => (await this.files.find(id)) ?? null)
  }

  /**
   * Replaces any record with the same id, and overrides timestamps given by the caller. An id that
   * is empty or not a string is replaced by a random one.
   */
  create(record: Record<string, unknown>): Promise<StoredRecord> {
    const id = typeof record.id === 'string' && record.id ? record.id : randomUUID()
    const now = new Date().toISOString()
    const stored = { ...record, id, createdAt: now, updatedAt: now }
    return this.inTurn(id, async () => {
      await this.files.put(stored)
      return stored
    })
  }

  update(id: string, patch: Record<string, unknown>): Promise<StoredRecord | null> {
    // Merges only the top level: a nested object in the patch replaces the stored one. For a
    // missing record the result is undefined, so nothing is created.
    return this.change(id, (stored) => stored && { ...stored, ...patch })
  }

  /**
   * Replaces a record by the result of `change`, which receives undefined if there is none. Writes nothing if it
   * returns undefined.
   */
  change(
    id: string,
    change: (stored: StoredRecord | undefined) => Record<string, unknown> | undefined,
  ): Promise<StoredRecord | null> {
    // Reading and writing share one turn. Otherwise two updates could start from the same state,
    // and the second would undo the first.
    return this.inTurn(id, async () => {
      const fields = change(await this.files.find(id))
      if (!fields) return null
      const now = new Date().toISOString()
      // The order matters: a stored createdAt wins over the default, while id and updatedAt come
      // last, so that no patch can change them.
      const changed = { createdAt: now, ...fields, id, updatedAt: now }
      await this.files.put(changed)
      return changed
    })
  }

  delete(id: string): Promise<boolean> {
    return this.inTurn(id, () => this.files.remove(id))
  }

  /**
   * A change to an array rewrites the whole file, so all its records share one key. In a folder,
   * only calls for the same id wait for each other.
   */
  private inTurn<Answer>(id: string, act: () => Promise<Answer>): Promise<Answer> {
    return this.queue.run(this.files.isOneFile ? 'all' : id, act)
  }
}

/** The collections in a folder. Each is created at first use. */
export class RecordStore {
  /**
   * Returns the same repository for a name each time, since a second one would have a queue of its
   * own and could overwrite changes of the first.
   */
  private readonly repositories = new Map<string, Repository>()

  constructor(readonly folder: string) {}

  collection(name: string): Repository {
    const known = this.repositories.get(name)
    if (known) return known
    // The name becomes part of a path. Without dots and slashes it can't lead out of the folder.
    if (!/^[\w-]+$/.test(name)) throw new Error(`无效的集合名称：${name}`)
    const files = folderCollections.includes(name)
      ? new RecordFolder(join(this.folder, name))
      : new RecordArray(join(this.folder, `${name}.json`))
    const repository = new Repository(files)
    this.repositories.set(name, repository)
    return repository
  }
}

export function registerDatabaseOperations(bridge: Bridge, store: RecordStore): void {
  bridge.handle('database', {
    findAll: (collection, query) => store.collection(collection).findAll(query),
    async findById(collection, id, fields) {
      const record = await store.collection(collection).findById(id)
      // A missing record stays null, whatever fields are requested.
      return record && fields ? withOnly(record, fields) : record
    },
    async create(collection, record, fields) {
      const created = await store.collection(collection).create(record)
      return fields ? withOnly(created, fields) : created
    },
    update: (collection, id, patch) => store.collection(collection).update(id, patch),
    delete: (collection, id) => store.collection(collection).delete(id),
    testWriting: () => testWriting(store.folder),
  })
}

/**
 * Rejects if the folder can't be created or written, for instance because the disk is full. The
 * process id keeps two running programs from using the same file, and removeUnfinishedWrites also
 * looks for names with this ending.
 */
async function testWriting(folder: string): Promise<void> {
  const file = join(folder, `test-${process.pid}.tmp`)
  await mkdir(folder, { recursive: true })
  try {
    // Flushing makes the call wait until the data has been handed to the disk, so that errors show
    // up here.
    await writeFile(file, Buffer.alloc(100_000), { flush: true })
  } finally {
    await rm(file, { force: true }).catch(() => {}) // report the first error
  }
}

/**
 * The id is added last, so it's present even if it wasn't requested.
 */
const withOnly = (record: StoredRecord, fields: string[]): StoredRecord => ({
  ...Object.fromEntries(Object.entries(record).filter(([name]) => fields.includes(name))),
  id: record.id,
})

/**
 * A later field decides only between records that are equal in all earlier ones. Records equal in
 * all fields keep their stored order, as the sort is stable.
 */
function sorted(records: StoredRecord[], order: NonNullable<RecordQuery['sort']>): StoredRecord[] {
  return records.toSorted((a, b) => {
    for (const { field, order: direction } of order) {
      const difference = compare(a[field], b[field])
      if (difference !== 0) return direction === 'desc' ? -difference : difference
    }
    return 0
  })
}

/**
 * Two numbers compare by value, so 9 comes before 10; anything else compares as text, where "10"
 * comes before "9". Null and undefined count as empty text and come first in ascending order.
 */
function compare(a: unknown, b: unknown): number {
  if (typeof a === 'number' && typeof b === 'number') return a - b
  return String(a ?? '').localeCompare(String(b ?? ''))
}
