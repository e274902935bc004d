import { imagesAt } from './visionContext'
import { withImages } from './withImages'
import type { AgentState } from '../task/state/AgentState'
import type { TaskRun } from '../task/TaskRun'

const descriptionPrompt =
  '请把这些参考图写成一份可以照着实现的设计说明：整体布局、组件层级、尺寸与间距、颜色（十六进制）、字体与字号、圆角、边框、阴影、图标和全部可见文字。只写看得见的内容。'

/**
 * Adds a description of the reference images for models that get images as attachments of a request. The images would
 * otherwise have to be uploaded again in every round.
 */
export async function withDesignSpec({ task, llmProvider }: TaskRun, state: AgentState): Promise<AgentState> {
  const { signal, stream, turn } = task
  const hasImages = state.visionImagePaths.length > 0 && llmProvider.config.visionTransport === 'files-field'
  if (!hasImages || turn?.conversation) return state // an earlier role of the team has described them
  stream.emitStatus('analyzing', '🖼️ 正在读取参考图...')
  try {
    const images = await imagesAt(state.visionImagePaths)
    const request = await withImages(
      [{ role: 'user', content: descriptionPrompt, images }],
      llmProvider.config,
    )
    const { content, tokenUsage } = await llmProvider.chat(request, {
      signal,
      temperature: 0.2,
      onRetryWait: stream.emitRetryWait,
    })
    if (tokenUsage) stream.accumulateTokenUsage(tokenUsage)
    return content.trim() ? { ...state, visionDesignSpec: content } : state
  } catch (error) {
    console.warn('[Engine] 参考图描述失败，按无说明继续:', error)
    return state
  }
}
