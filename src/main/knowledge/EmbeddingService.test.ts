/*
 * Runs the embedding service against a local test server that gives one prepared answer, and
 * checks the request it sends and the vectors or the error it makes of that answer. `embed` starts
 * the server and points the environment to it, so a test case calls it once, and the hook
 * afterwards stops that server.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { refusal, startTestServer } from '../models/request/testServer'
import { createEmbeddingService } from './EmbeddingService'

let server: Awaited<ReturnType<typeof startTestServer>>
beforeEach(() => vi.stubEnv('QUORVEL_EMBEDDING_API_KEY', 'embedding-key'))
afterEach(async () => {
  vi.unstubAllEnvs()
  await server.stop()
})

async function embed(answer: string): Promise<number[][]> {
  server = await startTestServer(refusal(200, answer))
  vi.stubEnv('QUORVEL_EMBEDDING_BASE_URL', `${server.url}/v1/`)
  return createEmbeddingService().embed(['a', 'b'])
}

/**
 * Listed against the order of `index`, so that the test passes only if the vectors are sorted.
 */
const data = [
  { index: 1, embedding: [3, 4] },
  { index: 0, embedding: [1, 2] },
]

// An indent of 1 spreads the JSON over several lines, which have to be joined before they can be
// parsed.
test.each([0, 1])(
  'returns the vectors in the order of their texts, with JSON indented by %d',
  async (indent) => {
    const embedded = await embed(JSON.stringify({ data }, null, indent))
    expect(embedded).toEqual([
      [1, 2],
      [3, 4],
    ])
    expect(server.asked).toMatchObject([
      {
        path: '/v1/embeddings',
        headers: { authorization: 'Bearer embedding-key' },
        body: { input: ['a', 'b'] },
      },
    ])
  },
)

// The first answer is whole JSON without vectors, so its text is quoted. The other two never
// become whole JSON; the last one has 60,000 line breaks.
test.each([
  [
    'with other words',
    '{"error": "quota used up"}',
    '没有向量，请检查它的地址和模型：{"error":"quota used up"}',
  ],
  ['with half an answer', '{"data": [{"index": 0, "embedding": [1', '回答结束前断开'],
  ['without an end', `{"data": [${'{"index": 0\n}\n,'.repeat(30_000)}`, '回答结束前断开'],
])('reports the response %s as an error', async (_, answer, problem) => {
  await expect(embed(answer)).rejects.toThrow(problem)
})
