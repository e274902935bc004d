import { factsOf } from './factsOf'
import type { ProviderConfig } from './types'

/** Models that have refused images though nothing was known of their sight. */
const blindModels = new Set<string>()
const nameOf = ({ baseUrl, model }: ProviderConfig) => `${baseUrl} ${model}`

/** Remembers that a model can't see, unless it is known to: then the image was at fault. */
export function learnBlindness(config: ProviderConfig): void {
  if (factsOf(config).vision === undefined) blindModels.add(nameOf(config))
}

/**
 * Explains to the user why a model can't be sent images. Hosted models can, because the service converts attachments.
 */
export function imageProblem(config: ProviderConfig): string | undefined {
  const { vision = !blindModels.has(nameOf(config)) } = factsOf(config)
  if (config.visionTransport === 'files-field' || vision) return undefined
  return `模型 ${config.model} 看不了图片：请去掉图片，或换一个支持图片的模型`
}
