import { createHash } from 'node:crypto'
import { basename, join } from 'node:path'
import { z } from 'zod'
import type { KnowledgeIndexEntry } from '../../shared/hostApi/knowledge'
import { isRecord, type JsonRecord } from '../../shared/record'
import { readJson, writeJson } from '../base/files/jsonFile'
import { RecordFolder } from '../storage/records/recordFiles'
import type { Chunk } from './chunkText'
import type { Embedding } from './embedTexts'

export interface KnowledgeDocument {
  id: string
  name: string
  content: string
  /** The metadata given when the document was indexed. */
  metadata: JsonRecord
  indexedAt: number
  chunks: Chunk[]
  /** The embedding vectors of the chunks. */
  embedding: Embedding
}

/** The stored format of a document. Vectors are 32-bit floats in base64. */
const storedSchema = z
  .object({
    id: z.string(),
    name: z.string(),
    content: z.string(),
    metadata: z.record(z.string(), z.unknown()),
    indexedAt: z.number(),
    chunks: z.array(z.object({ startPos: z.number(), endPos: z.number() })),
    embedding: z.object({ model: z.string(), dimension: z.number(), vectors: z.string() }),
  })
  .refine(
    ({ chunks, embedding: { dimension, vectors } }) =>
      Buffer.byteLength(vectors, 'base64') === chunks.length * dimension * Float32Array.BYTES_PER_ELEMENT,
  )
type StoredDocument = z.output<typeof storedSchema>

const isStoredDocument = (value: unknown): value is StoredDocument => storedSchema.safeParse(value).success

/**
 * Stores each document in a file together with its vectors, so that they can't get out of sync. A separate list
 * stores the order of the documents.
 */
export class DocumentFiles {
  private readonly documents: RecordFolder
  private readonly list: string

  constructor(userData: string) {
    this.documents = new RecordFolder(join(userData, 'knowledge', 'docs'), nameOf)
    this.list = join(userData, 'knowledge', 'index-meta.json')
  }

  async readAll(): Promise<KnowledgeDocument[]> {
    const documents = await this.documents.eachFile(readDocument)
    const listed = (await readJson(this.list, Array.isArray)) ?? []
    const places = new Map(listed.map((entry, place) => [isRecord(entry) ? entry.id : undefined, place]))
    const placeOf = ({ id }: KnowledgeDocument) => places.get(id) ?? places.size
    return documents.toSorted((a, b) => placeOf(a) - placeOf(b) || a.indexedAt - b.indexedAt)
  }

  async write({ embedding, ...document }: KnowledgeDocument): Promise<void> {
    const { buffer, byteOffset, byteLength } = embedding.vectors
    const vectors = Buffer.from(buffer, byteOffset, byteLength).toString('base64')
    const stored: StoredDocument = { ...document, embedding: { ...embedding, vectors } }
    await this.documents.put(stored)
  }

  async writeList(entries: KnowledgeIndexEntry[]): Promise<void> {
    await writeJson(this.list, entries, { mode: 0o600 }).catch(() => {}) // only the order is lost
  }

  async remove(id: string): Promise<void> {
    await this.documents.remove(id)
  }
}

/** Reads a document. Returns undefined if the file is damaged or isn't a document. */
async function readDocument(path: string): Promise<KnowledgeDocument | undefined> {
  const stored = await readJson(path, isStoredDocument)
  if (!stored || basename(path, '.json') !== nameOf(stored.id)) return undefined
  const bytes = new Uint8Array(Buffer.from(stored.embedding.vectors, 'base64'))
  return { ...stored, embedding: { ...stored.embedding, vectors: new Float32Array(bytes.buffer) } }
}

/** Returns the file name for an id. It is a hash, because file systems treat some names specially or as equal. */
const nameOf = (id: string) => createHash('sha256').update(id).digest('hex')
