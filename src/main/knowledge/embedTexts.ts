import type { EmbeddingService } from './EmbeddingService'

/** Normalized vectors, stored one after another. Only vectors of the same model can be compared. */
export interface Embedding {
  model: string
  dimension: number
  vectors: Float32Array
}

/** The maximum number of texts that all services accept in one request. */
const batchSize = 10

/**
 * Converts texts to vectors.
 * @param dimension the required dimension if the vectors will be compared with existing ones
 */
export async function embedTexts(
  texts: string[],
  service: EmbeddingService,
  dimension = 0,
): Promise<Embedding> {
  let vectors = new Float32Array()
  for (let at = 0; at < texts.length; at += batchSize) {
    const batch = texts.slice(at, at + batchSize)
    const embedded = await service.embed(batch)
    if (at === 0) {
      dimension ||= embedded[0]?.length ?? 0
      vectors = new Float32Array(texts.length * dimension)
    }
    if (embedded.length !== batch.length) throw new Error('嵌入服务的回答不完整')
    if (embedded.some(({ length }) => length !== dimension))
      throw new Error('嵌入服务给出的向量长短不一，无法比较')
    for (const [index, vector] of embedded.entries()) vectors.set(toUnit(vector), (at + index) * dimension)
  }
  return { model: service.model, dimension, vectors }
}

/** Scales a vector to length 1, because only its direction matters. */
function toUnit(vector: number[]): number[] {
  const length = Math.sqrt(vector.reduce((sum, value) => sum + value * value, 0)) || 1
  return vector.map((value) => value / length)
}
