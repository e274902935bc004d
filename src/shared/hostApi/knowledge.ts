import type { JsonRecord } from '../record'
import type { OperationResult } from '../result'

export interface KnowledgeIndexEntry {
  id: string
  name: string
  /** In how many pieces its text is searched. */
  chunkCount: number
  /** Milliseconds since the epoch. */
  indexedAt: number
}

/** A passage that is close to a question in its meaning. */
export interface RetrievalResult {
  content: string
  /** Up to 1: how close. */
  score: number
  /** The document's name. */
  source: string
  /** What the document was indexed with, and where in it the passage stands. */
  metadata: JsonRecord
}

interface KnowledgeQuery {
  query: string
  /** How many passages at most; 5 when it isn't given. */
  topK?: number | null
}

/** Texts that are found by their meaning. */
export interface KnowledgeApi {
  /** A document of the same id is replaced. */
  index(document: {
    id: string
    name: string
    content: string
    metadata?: JsonRecord | null
  }): Promise<OperationResult<{ chunks: number; documentId: string }>>
  /** The closest first; none below `minScore`, which is 0.5 when it isn't given. */
  search(query: KnowledgeQuery & { minScore?: number | null }): Promise<OperationResult<RetrievalResult[]>>
  remove(id: string): Promise<OperationResult>
  list(): Promise<OperationResult<KnowledgeIndexEntry[]>>
  /** The passages as a text for a model, of about `maxTokens` (3000); empty when there are none. */
  getContext(query: KnowledgeQuery & { maxTokens?: number | null }): Promise<OperationResult<string>>
}
