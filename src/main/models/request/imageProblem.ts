import { modelFacts } from '../../../shared/models/models'
import type { ProviderConfig } from './types'

/** Why a model can't be shown images, for the user. A hosted one gets them as attachments, which the service reads for it. */
export function imageProblem({ model, visionTransport }: ProviderConfig): string | undefined {
  if (visionTransport === 'files-field' || modelFacts(model).vision !== false) return undefined
  return `模型 ${model} 看不了图片：请去掉图片，或换一个支持图片的模型`
}
