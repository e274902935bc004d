export type StoredRecord = Record<string, unknown> & { id: string }

export interface RecordQuery {
  filters?: Record<string, unknown>
  sort?: { field: string; order: 'asc' | 'desc' }[]
  offset?: number
  limit?: number
  /** Only these, beside the id: for lists of large records. */
  fields?: string[]
}

export interface RecordPage {
  items: StoredRecord[]
  total: number
  offset: number
  limit: number
}

/** The record store: bare answers, a failure rejects. */
export interface DatabaseApi {
  findAll(collection: string, query?: RecordQuery): Promise<RecordPage>
  /** With `fields`, only these beside the id. */
  findById(collection: string, id: string, fields?: string[]): Promise<StoredRecord | null>
  /** With `fields`, it answers only these beside the id: a large record needn't come back. */
  create(collection: string, record: Record<string, unknown>, fields?: string[]): Promise<StoredRecord>
  update(collection: string, id: string, patch: Record<string, unknown>): Promise<StoredRecord | null>
  delete(collection: string, id: string): Promise<boolean>
}
