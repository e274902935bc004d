import { factsOf } from './factsOf'
import type { ProviderConfig } from './types'

/**
 * Explains to the user why a model can't be sent images. Hosted models can, because the service converts attachments.
 */
export function imageProblem(config: ProviderConfig): string | undefined {
  if (config.visionTransport === 'files-field' || factsOf(config).vision !== false) return undefined
  return `模型 ${config.model} 看不了图片：请去掉图片，或换一个支持图片的模型`
}
