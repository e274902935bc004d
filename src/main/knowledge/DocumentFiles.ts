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
  /** What it was indexed with. */
  metadata: JsonRecord
  indexedAt: number
  chunks: Chunk[]
  /** Of the chunks. */
  embedding: Embedding
}

/** The vectors are 32-bit floats in base64. */
const storedForm = z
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
type StoredDocument = z.output<typeof storedForm>

const isStoredDocument = (value: unknown): value is StoredDocument => storedForm.safeParse(value).success

/**
 * A file for each document, which holds its vectors too, so that neither is ever there without the other; and a list of
 * them, which only keeps their order.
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
    await writeJson(this.list, entries, { mode: 0o600 }).catch(() => {}) // the documents themselves are there
  }

  async remove(id: string): Promise<void> {
    await this.documents.remove(id)
  }
}

/** Nothing when it isn't one of ours, or is damaged. */
async function readDocument(path: string): Promise<KnowledgeDocument | undefined> {
  const stored = await readJson(path, isStoredDocument)
  if (!stored || basename(path, '.json') !== nameOf(stored.id)) return undefined
  const bytes = new Uint8Array(Buffer.from(stored.embedding.vectors, 'base64'))
  return { ...stored, embedding: { ...stored.embedding, vectors: new Float32Array(bytes.buffer) } }
}

/** Whatever the id is: systems give some names a meaning, and take others for the same. */
const nameOf = (id: string) => createHash('sha256').update(id).digest('hex')
