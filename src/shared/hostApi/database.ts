export type StoredRecord = Record<string, unknown> & { id: string }

export interface RecordQuery {
  filters?: Record<string, unknown>
  sort?: { field: string; order: 'asc' | 'desc' }[]
  offset?: number
  limit?: number
  /** Returns only these fields and the id. Use it to list large records. */
  fields?: string[]
}

export interface RecordPage {
  items: StoredRecord[]
  total: number
  offset: number
  limit: number
}

/** The record store. Operations return plain values and reject on failure. */
export interface DatabaseApi {
  findAll(collection: string, query?: RecordQuery): Promise<RecordPage>
  /** With `fields`, returns only these and the id. */
  findById(collection: string, id: string, fields?: string[]): Promise<StoredRecord | null>
  /** With `fields`, returns only these and the id, so that a large record isn't sent back. */
  create(collection: string, record: Record<string, unknown>, fields?: string[]): Promise<StoredRecord>
  update(collection: string, id: string, patch: Record<string, unknown>): Promise<StoredRecord | null>
  delete(collection: string, id: string): Promise<boolean>
  /** Rejects if nothing can be stored, because the disk is full or the data folder is read-only. */
  testWriting(): Promise<void>
}
