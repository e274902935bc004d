import { factsOf } from './factsOf'
import { ModelError, ownWordsOf } from './ModelError'
import type { ProviderConfig } from './types'

/** Why a model can't be shown images, for the user. A hosted one gets them as attachments, which the service reads for it. */
export function imageProblem(config: ProviderConfig): string | undefined {
  if (config.visionTransport === 'files-field' || factsOf(config).vision !== false) return undefined
  return `模型 ${config.model} 看不了图片：请去掉图片，或换一个支持图片的模型`
}

/** Of many models nobody knows beforehand whether they see images, and of an image whether it is sound. */
export const complainsOfImages = (error: unknown): error is ModelError =>
  error instanceof ModelError && error.failure !== 'busy' && /image|图片|图像/i.test(error.message)

export function refusedImage(error: ModelError): Error {
  const more = ownWordsOf(error)
  const advice = '模型服务没有接受图片：请去掉或换一张图片，或换一个支持图片的模型'
  return new Error(more ? `${advice}（${more}）` : advice)
}
