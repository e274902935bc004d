/*
 * Connects the `knowledge` calls of the bridge to one shared indexer. Input passes through `read`
 * first, so a value of the wrong shape ends as one fixed message and never reaches the index.
 * `search` and `getContext` share `retrieve` and therefore find the same passages; the second one
 * also joins them into a text for a model.
 */
import { z } from 'zod'
import type { RetrievalResult } from '../../shared/hostApi/knowledge'
import { resultWith, operationResult } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import { contentOf } from './chunkText'
import { createEmbeddingService } from './EmbeddingService'
import { KnowledgeIndexer } from './KnowledgeIndexer'
import type { Hit } from './VectorStore'
import { writeContext } from './writeContext'

/**
 * Needs at least one character and no slash or backslash, and refuses `.` and `..` as a whole. So
 * `a.b` passes, while `../a` and an empty text don't.
 */
const plainName = z.string().regex(/^(?!\.{1,2}$)[^/\\]+$/)
const newDocument = z.object({
  id: plainName,
  name: z.string(),
  content: z.string(),
  metadata: z.record(z.string(), z.unknown()).nullish(),
})
const question = z.object({
  query: z.string(),
  topK: z.number().nullish(),
  minScore: z.number().nullish(),
  maxTokens: z.number().nullish(),
})
type Question = z.output<typeof question>

/** Registers the handlers of `knowledge.*`. */
export function registerKnowledgeOperations(bridge: Bridge, userData: string): void {
  const indexer = new KnowledgeIndexer(userData, createEmbeddingService)
  // The defaults replace only null and undefined, so a `minScore` of 0 is passed on as 0.
  const retrieve = async ({ query, topK, minScore }: Question) =>
    (await indexer.search(query, topK ?? 5, minScore ?? 0.5)).map(toResult)

  bridge.handle('knowledge', {
    index: (given) =>
      resultWith(async () => {
        const { metadata, ...document } = read(newDocument, given, '文档需要名称、内容和不含斜杠的 id')
        const chunks = await indexer.indexDocument({ ...document, metadata: metadata ?? {} })
        return { data: { chunks, documentId: document.id } }
      }),
    remove: (id) => operationResult(() => indexer.removeDocument(read(plainName, id, '没有这样的文档 id'))),
    list: () => resultWith(async () => ({ data: await indexer.listDocuments() })),
    search: (given) => resultWith(async () => ({ data: await retrieve(readQuestion(given)) })),
    getContext: (given) =>
      resultWith(async () => {
        const asked = readQuestion(given)
        // The default of 3000 tokens gives `writeContext` room for 6000 characters.
        return { data: writeContext(await retrieve(asked), asked.maxTokens ?? 3000) }
      }),
  })
}

const readQuestion = (given: unknown) => read(question, given, '查询需要是一段文字，其余各项是数字')

function read<Value>(form: z.ZodType<Value>, given: unknown, problem: string): Value {
  const { success, data } = form.safeParse(given)
  if (!success) throw new Error(problem)
  return data
}

function toResult({ document, index, score }: Hit): RetrievalResult {
  const { id, name, content, metadata, chunks } = document
  const chunk = chunks[index]!
  const place = { documentId: id, documentName: name, type: 'knowledge', chunkIndex: index, ...chunk }
  // `place` is spread last, so a document whose own metadata has a `documentId` or `type` can't
  // hide where the passage came from.
  return {
    content: contentOf(content, chunk),
    score,
    source: name || 'Unknown',
    metadata: { ...metadata, ...place },
  }
}
