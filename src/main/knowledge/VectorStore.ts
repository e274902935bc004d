import { yieldRegularly } from '../base/processes/yieldRegularly'
import type { KnowledgeDocument } from './DocumentFiles'
import type { Embedding } from './embedTexts'

export interface Hit {
  document: KnowledgeDocument
  /** The index of the matching chunk. */
  index: number
  /** The cosine similarity of the query and the chunk. */
  score: number
}

/** The maximum number of chunks. All of them are kept in memory. */
export const capacity = 10_000

/** Holds all documents in memory, in the order in which they were added, and searches them. */
export class VectorStore {
  private readonly documents = new Map<string, KnowledgeDocument>()

  all(): KnowledgeDocument[] {
    return [...this.documents.values()]
  }

  find(id: string): KnowledgeDocument | undefined {
    return this.documents.get(id)
  }

  /** Adds a document, or replaces the one with the same id. */
  put(document: KnowledgeDocument): void {
    this.documents.set(document.id, document)
  }

  remove(id: string): void {
    this.documents.delete(id)
  }

  /** Returns the maximum number of chunks that a document with this id can have. */
  capacityFor(id: string): number {
    return this.all().reduce((room, other) => (other.id === id ? room : room - other.chunks.length), capacity)
  }

  /**
   * Returns the most similar chunks, best first. The query's vector has to be normalized and come from the same model
   * as the others.
   */
  async search(question: Float32Array, topK: number, minScore: number): Promise<Hit[]> {
    const hits: Hit[] = []
    const yieldToOthers = yieldRegularly()
    for (const document of this.all())
      for (let index = 0; index < document.chunks.length; index++) {
        const score = cosine(question, document.embedding, index)
        if (score >= minScore) hits.push({ document, index, score })
        await yieldToOthers()
      }
    return hits
      .filter(({ document }) => this.find(document.id) === document) // it could have been removed during the search
      .toSorted((a, b) => b.score - a.score)
      .slice(0, Math.max(0, topK))
  }
}

function cosine(question: Float32Array, { vectors, dimension }: Embedding, index: number): number {
  const start = index * dimension
  let sum = 0
  for (let at = 0; at < dimension; at++) sum += question[at]! * vectors[start + at]!
  return sum
}
