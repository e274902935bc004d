import { yieldRegularly } from '../base/processes/yieldRegularly'
import type { KnowledgeDocument } from './DocumentFiles'
import type { Embedding } from './embedTexts'

export interface Hit {
  document: KnowledgeDocument
  /** Which of its chunks. */
  index: number
  /** The cosine of the angle between question and chunk. */
  score: number
}

/** Of chunks, which are all held in memory. */
export const capacity = 10_000

/** All documents, in the order in which they came, and what lies closest to a question. */
export class VectorStore {
  private readonly documents = new Map<string, KnowledgeDocument>()

  all(): KnowledgeDocument[] {
    return [...this.documents.values()]
  }

  find(id: string): KnowledgeDocument | undefined {
    return this.documents.get(id)
  }

  /** In place of the one with the same id. */
  put(document: KnowledgeDocument): void {
    this.documents.set(document.id, document)
  }

  remove(id: string): void {
    this.documents.delete(id)
  }

  /** How many chunks a document of this id may have. */
  roomFor(id: string): number {
    return this.all().reduce((room, other) => (other.id === id ? room : room - other.chunks.length), capacity)
  }

  /** The closest first. The question's vector has length 1, like all others, and comes from the same model. */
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
      .filter(({ document }) => this.find(document.id) === document) // it may have gone meanwhile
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
