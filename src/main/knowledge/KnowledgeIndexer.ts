import type { KnowledgeIndexEntry } from '../../shared/hostApi/knowledge'
import { KeyedQueue } from '../../shared/KeyedQueue'
import { failure } from '../../shared/result'
import { writeStartupLog } from '../base/program/startupLog'
import { chunkText, contentOf } from './chunkText'
import { DocumentFiles, type KnowledgeDocument } from './DocumentFiles'
import type { EmbeddingService } from './EmbeddingService'
import { type Embedding, embedTexts } from './embedTexts'
import { capacity, type Hit, VectorStore } from './VectorStore'

type NewDocument = Pick<KnowledgeDocument, 'id' | 'name' | 'content' | 'metadata'>

/** Stores documents and searches them by meaning. Files are loaded at the first operation. */
export class KnowledgeIndexer {
  private readonly files: DocumentFiles
  private readonly store = new VectorStore()
  private loaded: Promise<void> | undefined
  /** Runs the operations on one document one at a time. */
  private readonly documentQueue = new KeyedQueue()
  /** Runs writes one at a time, so that two documents can't use the same remaining capacity. */
  private readonly writeQueue = new KeyedQueue()

  constructor(
    userData: string,
    private readonly connect: () => EmbeddingService,
  ) {
    this.files = new DocumentFiles(userData)
  }

  /** Indexes a document and returns the number of its chunks. If that fails, the previous version is kept. */
  async indexDocument(document: NewDocument): Promise<number> {
    const service = this.connect()
    await this.load()
    return this.documentQueue.run(document.id, async () => {
      const chunks = chunkText(document.content)
      await this.embedAndStore({ ...document, chunks, indexedAt: Date.now() }, service)
      return chunks.length
    })
  }

  async removeDocument(id: string): Promise<void> {
    await this.load()
    await this.documentQueue.run(id, async () => {
      await this.files.remove(id)
      this.store.remove(id)
      await this.files.writeList(this.entries())
    })
  }

  async listDocuments(): Promise<KnowledgeIndexEntry[]> {
    await this.load()
    return this.entries()
  }

  async search(query: string, topK: number, minScore: number): Promise<Hit[]> {
    const service = this.connect()
    await this.load()
    const question = await embedTexts([query], service)
    await this.embedOutdated(question, service)
    return this.store.search(question.vectors, topK, minScore)
  }

  /** Embeds documents again whose vectors come from another model, because those can't be compared with the query. */
  private async embedOutdated({ model, dimension }: Embedding, service: EmbeddingService): Promise<void> {
    const isOld = ({ chunks, embedding }: KnowledgeDocument) =>
      chunks.length > 0 && (embedding.model !== model || embedding.dimension !== dimension)
    for (const { id, name } of this.store.all().filter(isOld))
      await this.documentQueue.run(id, async () => {
        const document = this.store.find(id)
        if (!document || !isOld(document)) return
        await this.embedAndStore(document, service, dimension).catch((error: unknown) => {
          const reason = failure(error).error
          throw new Error(`「${name}」要用 ${model} 重新索引，但没有成功：${reason}`, { cause: error })
        })
      })
  }

  private async embedAndStore(
    document: Omit<KnowledgeDocument, 'embedding'>,
    service: EmbeddingService,
    dimension?: number,
  ): Promise<void> {
    const { id, content, chunks } = document
    this.checkCapacity(id, chunks.length) // checked first to avoid unnecessary requests
    const texts = chunks.map((chunk) => contentOf(content, chunk))
    const embedding = await embedTexts(texts, service, dimension)
    await this.writeQueue.run('', async () => {
      this.checkCapacity(id, chunks.length)
      const embedded = { ...document, embedding }
      await this.files.write(embedded)
      this.store.put(embedded)
      await this.files.writeList(this.entries())
    })
  }

  private checkCapacity(id: string, wanted: number): void {
    const room = this.store.capacityFor(id)
    if (wanted > room)
      throw new Error(`知识库最多容纳 ${capacity} 个片段，还能放 ${room} 个，这份文档有 ${wanted} 个`)
  }

  private entries(): KnowledgeIndexEntry[] {
    return this.store
      .all()
      .map(({ id, name, chunks, indexedAt }) => ({ id, name, chunkCount: chunks.length, indexedAt }))
  }

  private load(): Promise<void> {
    this.loaded ??= this.readFiles().catch((error: unknown) => {
      this.loaded = undefined // so that the next call tries again
      throw error
    })
    return this.loaded
  }

  /**
   * Loads all documents. If they exceed the capacity, which can only happen if files were copied there, deletes the
   * oldest ones.
   */
  private async readFiles(): Promise<void> {
    const documents = await this.files.readAll()
    let room = capacity
    const kept = new Set(
      documents
        .toSorted((a, b) => b.indexedAt - a.indexedAt)
        .filter(({ chunks }) => (room -= chunks.length) >= 0),
    )
    for (const document of documents) {
      if (kept.has(document)) this.store.put(document)
      else {
        writeStartupLog('KNOWLEDGE', `知识库已满，移除了最早的文档：${document.name}`)
        await this.files.remove(document.id)
      }
    }
  }
}
