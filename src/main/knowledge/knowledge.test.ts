/*
 * Tests the knowledge operations from the bridge down to the files in a temporary folder, with a
 * local model service that answers the embedding requests. `start` builds the operations anew over
 * the same folder, which acts as a restart: what was in memory is gone and only the files remain.
 * `service.play` sets the coming answers and `service.asked` holds the requests, so that a test
 * can also check that nothing was sent.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ModelService } from '../../../test/modelService'
import type { KnowledgeApi } from '../../shared/hostApi/knowledge'
import { Bridge } from '../bridge/bridge'
import { TestWindow } from '../bridge/testWindow'
import { KnowledgeIndexer } from './KnowledgeIndexer'
import { registerKnowledgeOperations } from './registerKnowledgeOperations'

let folder: string
let service: ModelService
/**
 * Replaced by `start`, so later calls reach the new operations.
 */
let knowledge: KnowledgeApi

/** Registers the operations as at the start of the program. */
function start(): void {
  const bridge = new Bridge()
  registerKnowledgeOperations(bridge, folder)
  bridge.complete()
  const window = new TestWindow(bridge)
  const call = (name: string) => (given: unknown) => window.call(`knowledge.${name}`, given)
  // The names are lost in the type of `Object.fromEntries`, hence the cast. An operation that
  // isn't in this list is undefined at run time, although the type has it.
  knowledge = Object.fromEntries(
    ['index', 'search', 'remove', 'list', 'getContext'].map((name) => [name, call(name)]),
  ) as unknown as KnowledgeApi
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'knowledge-'))
  vi.stubEnv('QUORVEL_USER_DATA', folder)
  service = await ModelService.start()
  vi.stubEnv('QUORVEL_EMBEDDING_BASE_URL', service.baseUrl)
  // Emptied so that settings of the machine that runs the tests have no influence. An empty model
  // name, for example, selects the default model.
  for (const name of [
    'QUORVEL_EMBEDDING_API_KEY',
    'QUORVEL_EMBEDDING_MODEL',
    'OPENAI_API_KEY',
    'OPENAI_BASE_URL',
  ])
    vi.stubEnv(name, '')
  start()
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await service.stop()
  rmSync(folder, { recursive: true })
})

const holidays = { id: 'holidays', name: '休假制度', content: '每年有十五天年假，病假另算。' }
const travel = { id: 'travel', name: '差旅制度', content: 'Train tickets are paid, second class.' }

/**
 * A failed search throws, so that it can't pass for a search without hits.
 */
async function found(query: string, minScore = 0.5): Promise<string[]> {
  const answer = await knowledge.search({ query, minScore })
  if (!answer.success) throw new Error(answer.error)
  return answer.data.map(({ content }) => content)
}
async function listed(): Promise<[string, number][]> {
  const answer = await knowledge.list()
  return answer.success ? answer.data.map(({ id, chunkCount }) => [id, chunkCount]) : []
}

test('finds a document after a restart, and deletes it from memory and disk when it is removed', async () => {
  expect(await knowledge.index({ ...holidays, metadata: { type: 'rule', year: 2026 } })).toEqual({
    success: true,
    data: { chunks: 1, documentId: 'holidays' },
  })
  await knowledge.index(travel)
  start()
  const answer = await knowledge.search({ query: '年假有几天？' })
  // The score is that of vectors which count characters. The query has 6 different ones. In the
  // document 年 and 假 occur twice and 10 others once, so its squares add up to 4 + 4 + 10 = 18. The
  // product is 2 + 2 + 1 + 1 = 6, and 6 / √108 is about 0.58.
  expect(answer).toEqual({
    success: true,
    data: [
      {
        content: holidays.content,
        score: expect.closeTo(6 / Math.sqrt(6 * 18)) as number,
        source: '休假制度',
        metadata: {
          ...{ type: 'knowledge', year: 2026, documentId: 'holidays', documentName: '休假制度' },
          ...{ chunkIndex: 0, startPos: 0, endPos: 14 },
        },
      },
    ],
  })
  const asked = service.asked.length
  expect(await knowledge.remove('holidays')).toEqual({ success: true })
  expect(service.asked.length).toBe(asked)
  // A minimum of 0 lets even unrelated documents through, so the removed one is really gone from
  // memory. The restart below shows the same for the disk.
  expect(await found('年假有几天？', 0)).toEqual([travel.content])
  start()
  expect(await listed()).toEqual([['travel', 1]])
  expect(readdirSync(join(folder, 'knowledge/docs'))).toHaveLength(1)
})

test('replaces a document completely or not at all', async () => {
  // Chunks begin 850 characters apart, 1000 less the overlap of 150, so the text gives exactly
  // `pieces` chunks.
  const text = (sign: string, pieces: number) => sign.repeat(850 * pieces)
  await knowledge.index({ ...travel, content: text('旧', 12) })
  await knowledge.index(holidays)
  // The 12 chunks are sent in batches of 10 and 2, and only the second batch is refused. By then
  // some new vectors exist, but nothing may have been stored.
  service.play(({ body }) => (body.input?.length === 10 ? {} : { status: 400, error: '太长了' }))
  const refused = await knowledge.index({ ...travel, content: text('新', 12) })
  expect(refused).toMatchObject({
    success: false,
    error: expect.stringMatching(/^Embedding API error 400: .*太长了/),
  })
  // A query is a batch of one text, which the rule above would refuse.
  service.play([{}])
  // All 12 old chunks match; without `topK` the search returns 5.
  expect(await found('旧')).toHaveLength(5)
  await knowledge.index({ ...travel, content: text('新', 2) })
  expect(await found('旧')).toEqual([])
  // A replaced document keeps its place in the list, because setting an existing key of a `Map`
  // doesn't move it.
  expect(await listed()).toEqual([
    ['travel', 2],
    ['holidays', 1],
  ])
})

test('runs simultaneous operations on one document one after another', async () => {
  service.play([{ wait: 50 }, { wait: 0 }])
  // This gives 11 chunks and therefore two requests. Without the queue, the short version could be
  // stored first and then be overwritten by the long one, and the removal could run before its
  // document exists.
  const content = '字'.repeat(9000)
  await Promise.all([
    knowledge.index({ ...travel, content }),
    knowledge.index(travel),
    knowledge.index({ ...holidays, content }),
    knowledge.remove('holidays'),
  ])
  expect(await listed()).toEqual([['travel', 1]])
  expect(await found('字', 0)).toEqual([travel.content])
})

test('embeds documents again before a search if the model has changed', async () => {
  await knowledge.index(holidays)
  vi.stubEnv('QUORVEL_EMBEDDING_MODEL', 'better')
  start()
  // The query is embedded first and succeeds; the refusal meets the document, whose name the error
  // has to contain.
  service.play([{}, { status: 400, error: '不行' }])
  const failed = await knowledge.search({ query: '年假' })
  expect(failed).toMatchObject({ success: false, error: expect.stringContaining('「休假制度」') as string })
  service.play([{}])
  expect(await found('年假有几天？')).toEqual([holidays.content])
  expect(await found('年假有几天？')).toEqual([holidays.content])
  // These are the requests since the last `play`. The first search embedded the document again and
  // stored the result, so the second one sent only its query.
  expect(service.asked.map(({ body }) => [body.model, body.input?.[0]])).toEqual([
    ['better', '年假有几天？'],
    ['better', holidays.content],
    ['better', '年假有几天？'],
  ])
})

test('an invalid response of the service doesn’t hide any document', async () => {
  let length = 3
  const embed = (texts: string[]) => Promise.resolve(texts.map(() => Array<number>(length).fill(1)))
  const indexer = new KnowledgeIndexer(folder, () => ({ model: 'm', embed }))
  await indexer.indexDocument({ ...holidays, metadata: {} })
  // The first answer gives the query 2 numbers, while the stored vectors have 3. The document
  // therefore counts as outdated, but its new vectors have 3 numbers again, so the search fails
  // before anything is replaced.
  const service = { model: 'm', embed: vi.fn(embed).mockResolvedValueOnce([[1, 1]]) }
  const later = new KnowledgeIndexer(folder, () => service)
  await expect(later.search('年假', 5, 0)).rejects.toThrow('长短不一')
  expect(await later.search('年假', 5, 0)).toHaveLength(1)
  length = 4 // as if another model had the same name
  // The model name is the same, but the dimension is now 4 instead of 3, which is enough for the
  // document to be embedded again.
  expect(await later.search('年假', 5, 0)).toHaveLength(1)
})

test('if the disk can’t be written, existing documents are still found and changes report the reason', async () => {
  await knowledge.index(holidays)
  const docs = join(folder, 'knowledge/docs')
  // A folder with the name of the temporary file makes the write fail, while the existing file
  // stays intact.
  const inTheWay = join(docs, `${readdirSync(docs)[0]}.tmp`)
  mkdirSync(inTheWay)
  const problem = { success: false, error: expect.stringContaining('这是目录，不是文件') as string }
  expect(await knowledge.index({ ...holidays, content: '没有年假。' })).toEqual(problem)
  // The file is written before the copy in memory is replaced, so a failed write leaves the old
  // version searchable.
  expect(await found('年假有几天？')).toEqual([holidays.content])
  vi.stubEnv('QUORVEL_EMBEDDING_MODEL', 'better')
  // With another model the search has to store new vectors first, so it fails for the same reason.
  expect(await knowledge.search({ query: '年假' })).toEqual(problem)
  rmdirSync(inTheWay)
  expect(await found('年假有几天？')).toEqual([holidays.content])
})

test('without an embedding service, names the missing setting and supports all other operations', async () => {
  await knowledge.index(holidays)
  // Without an address of its own the service needs a key, and none is set.
  vi.stubEnv('QUORVEL_EMBEDDING_BASE_URL', '')
  const missing = { success: false, error: expect.stringContaining('QUORVEL_EMBEDDING_API_KEY') as string }
  expect(await knowledge.index(travel)).toEqual(missing)
  expect(await knowledge.search({ query: '年假' })).toEqual(missing)
  expect(await knowledge.getContext({ query: '年假' })).toEqual(missing)
  // Listing and removing don't connect to the service, so they work without its settings.
  expect(await listed()).toEqual([['holidays', 1]])
  expect(await knowledge.remove('holidays')).toEqual({ success: true })
  expect(await listed()).toEqual([])
})

test('doesn’t send the key of another service to a custom URL', async () => {
  // A search embeds its query even if there are no documents, so it is enough to make a request.
  // The settings are read again for each search, hence no restart.
  const sent = async () => {
    await found('年假')
    return service.asked.at(-1)!.headers.authorization
  }
  vi.stubEnv('OPENAI_API_KEY', 'sk-of-openai')
  expect(await sent()).toBeUndefined()
  // Now the general key belongs to the same address as the embedding service, so it may be sent
  // there.
  vi.stubEnv('OPENAI_BASE_URL', service.baseUrl)
  expect(await sent()).toBe('Bearer sk-of-openai')
  // The own key goes first, and its line break is removed, as it can't be part of a header.
  vi.stubEnv('QUORVEL_EMBEDDING_API_KEY', 'own-key\n')
  expect(await sent()).toBe('Bearer own-key')
})

test('restores a damaged list from the documents, and ignores a damaged document', async () => {
  await knowledge.index(travel)
  await knowledge.index(holidays)
  writeFileSync(join(folder, 'knowledge/index-meta.json'), '[{"id":')
  // The name has the form of a hash, but the content lacks most fields of a document.
  writeFileSync(join(folder, 'knowledge/docs', `${'0'.repeat(64)}.json`), '{"id":"travel"}')
  start()
  await knowledge.index({ ...holidays, id: 'third' })
  // Without a readable list, the time of indexing decides the order.
  expect(await listed()).toEqual([
    ['travel', 1],
    ['holidays', 1],
    ['third', 1],
  ])
  // Indexing the third document has written the whole list anew.
  const list = readFileSync(join(folder, 'knowledge/index-meta.json'), 'utf8')
  expect(JSON.parse(list)).toMatchObject([
    { id: 'travel' },
    { id: 'holidays', name: '休假制度' },
    { id: 'third' },
  ])
})

test('accepts ids that are special names for the file system', async () => {
  // Some file systems treat `Doc` and `doc` as equal, Windows reserves `con` and the colon, and
  // the last id takes 600 bytes in UTF-8, more than a file name usually may have.
  const ids = ['Doc', 'doc', 'con', 'a:b', '…'.repeat(200)]
  for (const id of ids) expect(await knowledge.index({ ...holidays, id })).toMatchObject({ success: true })
  start()
  expect((await listed()).map(([id]) => id)).toEqual(ids)
  // The cast lets values of wrong types past the compiler, since the operations have to check them
  // at run time.
  for (const id of ['', '.', '..', '../secret', 'a\\b', ['doc'], 7, undefined] as string[]) {
    expect(await knowledge.index({ ...holidays, id })).toMatchObject({ success: false })
    expect(await knowledge.remove(id)).toMatchObject({ success: false })
  }
  expect(await listed()).toHaveLength(ids.length)
})

test('rejects a document that exceeds the capacity before it requests embeddings', async () => {
  // This gives 10,001 chunks, one more than the capacity.
  const answer = await knowledge.index({ ...holidays, content: 'x'.repeat(850 * 10_001) })
  expect(answer).toMatchObject({ success: false, error: expect.stringContaining('10000') as string })
  expect(service.asked).toEqual([])
  expect(await listed()).toEqual([])
})

test('the context for a model contains as many passages as fit', async () => {
  await knowledge.index({ ...holidays, content: '假' })
  // Both contents point in the same direction once they are scaled to length 1, so both reach 100%
  // and stay in the order of indexing. The empty name appears as `Unknown`.
  await knowledge.index({ ...travel, name: '', content: '假假' })
  const heading = '以下是相关知识库内容，请根据这些信息回答问题：\n\n'
  const [first, second] = ['[来自 休假制度] (相关性: 100%)\n假', '[来自 Unknown] (相关性: 100%)\n假假']
  const contextOf = (query: string, maxTokens?: number) => knowledge.getContext({ query, maxTokens })
  expect(await contextOf('假')).toEqual({ success: true, data: `${heading}${first}\n\n---\n\n${second}` })
  expect(await contextOf('假', 20)).toEqual({ success: true, data: heading + first })
  // The query shares no character with the documents, so nothing is similar enough, and the
  // heading is left out too.
  expect(await contextOf('x')).toEqual({ success: true, data: '' })
})
