import type { JsonRecord } from '../record'
import type { OperationResult } from '../result'

export interface KnowledgeIndexEntry {
  id: string
  name: string
  /** The number of passages into which the text was split for the search. */
  chunkCount: number
  /** Milliseconds since the epoch. */
  indexedAt: number
}

/** A passage whose meaning is similar to the query. */
export interface RetrievalResult {
  content: string
  /** The similarity, up to 1. */
  score: number
  /** The document's name. */
  source: string
  /** The document's metadata, and the position of the passage in it. */
  metadata: JsonRecord
}

interface KnowledgeQuery {
  query: string
  /** The maximum number of passages; 5 by default. */
  topK?: number | null
}

/** A document index with semantic search. */
export interface KnowledgeApi {
  /** Adds a document, or replaces the one with the same id. */
  index(document: {
    id: string
    name: string
    content: string
    metadata?: JsonRecord | null
  }): Promise<OperationResult<{ chunks: number; documentId: string }>>
  /** Returns the most similar passages first, and none with a score below `minScore` (0.5 by default). */
  search(query: KnowledgeQuery & { minScore?: number | null }): Promise<OperationResult<RetrievalResult[]>>
  remove(id: string): Promise<OperationResult>
  list(): Promise<OperationResult<KnowledgeIndexEntry[]>>
  /**
   * Returns the passages as text for a model, limited to about `maxTokens` (3000 by default); empty without matches.
   */
  getContext(query: KnowledgeQuery & { maxTokens?: number | null }): Promise<OperationResult<string>>
}
