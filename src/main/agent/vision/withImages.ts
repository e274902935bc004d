import { applyVisionContext, collectMarkedImages } from './visionContext'
import type { AgentState } from '../task/state/AgentState'
import { imageProblem } from '../../models/request/imageProblem'
import type { LLMMessage, ProviderConfig } from '../../models/request/types'

/** Images of older answers have been shown. */
const recentMessages = 20

/** The request for one round: the conversation with the task's reference images, and with new ones from tools. */
export async function withImages(
  conversation: LLMMessage[],
  { visionImagePaths, visionDesignSpec }: AgentState,
  config: ProviderConfig,
  shownImages: Set<string>,
): Promise<LLMMessage[]> {
  const marked = imageProblem(config) ? [] : collectMarkedImages(conversation.slice(-recentMessages))
  if (visionImagePaths.length === 0 && marked.length === 0) return conversation
  const request = [...conversation]
  await applyVisionContext(request, visionImagePaths, shownImages, marked, {
    attachRefsToFirstUser: config.visionTransport !== 'files-field' || visionDesignSpec === '',
  })
  return request
}
