/*
 * Turns texts into vectors through an HTTP endpoint in the format of OpenAI.
 * `createEmbeddingService` reads address, key and model from the environment, and the object it
 * returns keeps them, so a changed setting takes effect only with a new object. `embed` posts all
 * its texts at once, gathers the lines of the answer until they form whole JSON, checks the shape
 * and returns the vectors in the order of the texts.
 */
import { z } from 'zod'
import { deployment } from '../../shared/deployment'
import { readKey } from '../../shared/models/address'
import { parseJson } from '../../shared/record'
import { maskSecrets } from '../base/program/maskSecrets'
import { environmentKey } from '../models/choice/environmentConnection'
import { streamRequest } from '../models/request/streamRequest'

/** Converts texts to vectors. Texts with similar meanings have similar vectors. */
export interface EmbeddingService {
  /**
   * Stored with the vectors; if it differs from the stored name, `KnowledgeIndexer` embeds the
   * document again before it searches.
   */
  readonly model: string
  /** Returns one vector for each text. Sends a single request. */
  embed(texts: string[]): Promise<number[][]>
}

const missingSetting =
  '知识库需要嵌入服务：请设置环境变量 QUORVEL_EMBEDDING_API_KEY 或 OPENAI_API_KEY；使用本机的嵌入服务时，请设置它的地址 QUORVEL_EMBEDDING_BASE_URL'

/** Creates the embedding service configured in the environment. A custom URL may need no key. */
export function createEmbeddingService(): EmbeddingService {
  const {
    QUORVEL_EMBEDDING_BASE_URL: address,
    QUORVEL_EMBEDDING_API_KEY: ownKey = '',
    QUORVEL_EMBEDDING_MODEL: model,
  } = process.env
  // An empty address counts as none. Without its final slashes, `/v1/` becomes `/v1/embeddings` in
  // the request, not `/v1//embeddings`.
  const baseUrl = (address || deployment.embeddingApiBaseUrl).replace(/\/+$/, '')
  // The fallback key is looked up by address, so that the key of another service isn't sent to a
  // custom URL.
  const key = readKey(ownKey) || environmentKey(baseUrl)
  if (!baseUrl || (!address && !key)) throw new Error(missingSetting)
  return new OpenAIEmbeddingProvider(baseUrl, key, model || 'text-embedding-3-small')
}

const retryOptions = { timeoutMs: 60_000, maxRetries: 3 }

/**
 * Where `index` is missing everywhere, all entries count as 0 and the stable sort keeps the order
 * of the answer. An empty vector is refused.
 */
const responseSchema = z.object({
  data: z.array(z.object({ index: z.number().default(0), embedding: z.array(z.number()).min(1) })),
})

class OpenAIEmbeddingProvider implements EmbeddingService {
  constructor(
    private readonly baseUrl: string,
    private readonly key: string,
    readonly model: string,
  ) {}

  async embed(input: string[]): Promise<number[][]> {
    const answer = await this.sendRequest({ model: this.model, input })
    const { success, data: found } = responseSchema.safeParse(answer)
    if (!success) {
      const said = maskSecrets(JSON.stringify(answer).slice(0, 200))
      throw new Error(`嵌入服务的回答里没有向量，请检查它的地址和模型：${said}`)
    }
    // The number of vectors isn't compared with the number of texts here; `embedTexts` does that.
    return found.data.toSorted((a, b) => a.index - b.index).map(({ embedding }) => embedding)
  }

  private async sendRequest(body: object): Promise<unknown> {
    const lines: string[] = []
    let answer: unknown
    await streamRequest({
      service: 'Embedding',
      url: `${this.baseUrl}/embeddings`,
      headers: this.key ? { Authorization: `Bearer ${this.key}` } : {},
      body,
      signal: undefined,
      ...retryOptions,
      onRetryWait: undefined,
      readLine(line) {
        lines.push(line)
        return 'answering'
      },
      isWhole() {
        // Line breaks between JSON tokens have no meaning, so the lines can be joined without
        // them.
        answer = parseJson(lines.join(''))
        return answer !== undefined
      },
    })
    return answer
  }
}
