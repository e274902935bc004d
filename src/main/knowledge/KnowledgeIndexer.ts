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

/** Keeps documents, and finds in them what is close to a question. Nothing is read before the first operation. */
export class KnowledgeIndexer {
  private readonly files: DocumentFiles
  private readonly store = new VectorStore()
  private loaded: Promise<void> | undefined
  /** What is done to one document happens one after another. */
  private readonly turns = new KeyedQueue()
  /** So that two documents don't take the same room. */
  private readonly writes = new KeyedQueue()

  constructor(
    userData: string,
    private readonly connect: () => EmbeddingService,
  ) {
    this.files = new DocumentFiles(userData)
  }

  /** Answers in how many chunks it can be found. When it fails, what was there before is still found. */
  async indexDocument(document: NewDocument): Promise<number> {
    const service = this.connect()
    await this.load()
    return this.turns.run(document.id, async () => {
      const chunks = chunkText(document.content)
      await this.embedAndKeep({ ...document, chunks, indexedAt: Date.now() }, service)
      return chunks.length
    })
  }

  async removeDocument(id: string): Promise<void> {
    await this.load()
    await this.turns.run(id, async () => {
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
    await this.renew(question, service)
    return this.store.search(question.vectors, topK, minScore)
  }

  /** Vectors of another model say nothing about this question. */
  private async renew({ model, dimension }: Embedding, service: EmbeddingService): Promise<void> {
    const isOld = ({ chunks, embedding }: KnowledgeDocument) =>
      chunks.length > 0 && (embedding.model !== model || embedding.dimension !== dimension)
    for (const { id, name } of this.store.all().filter(isOld))
      await this.turns.run(id, async () => {
        const document = this.store.find(id)
        if (!document || !isOld(document)) return
        await this.embedAndKeep(document, service, dimension).catch((error: unknown) => {
          const reason = failure(error).error
          throw new Error(`「${name}」要用 ${model} 重新索引，但没有成功：${reason}`, { cause: error })
        })
      })
  }

  private async embedAndKeep(
    document: Omit<KnowledgeDocument, 'embedding'>,
    service: EmbeddingService,
    dimension?: number,
  ): Promise<void> {
    const { id, content, chunks } = document
    this.checkRoom(id, chunks.length) // before the service has its work
    const texts = chunks.map((chunk) => contentOf(content, chunk))
    const embedding = await embedTexts(texts, service, dimension)
    await this.writes.run('', async () => {
      this.checkRoom(id, chunks.length)
      const embedded = { ...document, embedding }
      await this.files.write(embedded)
      this.store.put(embedded)
      await this.files.writeList(this.entries())
    })
  }

  private checkRoom(id: string, wanted: number): void {
    const room = this.store.roomFor(id)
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
      this.loaded = undefined // tried again next time
      throw error
    })
    return this.loaded
  }

  /** Files that others have put there may be too many: the oldest go. */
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
