import { factsOf } from './factsOf'
import type { ProviderConfig } from './types'

/** Why a model can't be shown images, for the user. A hosted one gets them as attachments, which the service reads for it. */
export function imageProblem(config: ProviderConfig): string | undefined {
  if (config.visionTransport === 'files-field' || factsOf(config).vision !== false) return undefined
  return `模型 ${config.model} 看不了图片：请去掉图片，或换一个支持图片的模型`
}
