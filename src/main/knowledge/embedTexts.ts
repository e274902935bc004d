import type { EmbeddingService } from './EmbeddingService'

/** Vectors of length 1, one after another. Only those of the same model can be compared. */
export interface Embedding {
  model: string
  dimension: number
  vectors: Float32Array
}

/** Some services take no more in one request. */
const textsTogether = 10

/** `dimension`: of the vectors with which these are to be compared, if there are any. */
export async function embedTexts(
  texts: string[],
  service: EmbeddingService,
  dimension = 0,
): Promise<Embedding> {
  let vectors = new Float32Array()
  for (let at = 0; at < texts.length; at += textsTogether) {
    const batch = texts.slice(at, at + textsTogether)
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

/** What counts is where a vector points. */
function toUnit(vector: number[]): number[] {
  const length = Math.sqrt(vector.reduce((sum, value) => sum + value * value, 0)) || 1
  return vector.map((value) => value / length)
}
