/*
 * Adapts the OpenAI client to the cloud service. The constructor picks the path by model and
 * leaves the key empty, as `cloudHeaders` supplies the headers, while `body` moves images out of
 * the messages into `files`.
 */
import { cloudPaths } from '../../../shared/deployment'
import { hostedServiceOf } from '../../../shared/models/services'
import { serverConfig } from '../../../shared/serverConfig'
import { cloudHeaders } from '../../cloud/client/cloudClient'
import { currentTask } from '../../base/program/taskContext'
import { imagesOf, textOf } from '../request/messageContent'
import { OpenAIProvider } from './OpenAIProvider'
import type { ChatOptions, LLMMessage, ProviderConfig } from '../request/types'

/** Calls models through the cloud service, which identifies this installation by a token. */
export class HostedProvider extends OpenAIProvider {
  constructor(config: ProviderConfig) {
    // Models without a hosted path of their own use the DeepSeek chat path.
    const path = hostedServiceOf(config.model)?.hostedPath ?? cloudPaths.deepseekChat
    const url = serverConfig.SERVER_URL + path
    super(
      { ...config, apiKey: '', baseUrl: serverConfig.SERVER_URL, visionTransport: 'files-field' },
      { name: 'Hosted', url, headers: () => cloudHeaders(url, currentTask()?.taskId) },
    )
  }

  /** Sends images as attachments of the request. */
  protected override body(messages: LLMMessage[], options: ChatOptions): Record<string, unknown> {
    // Numbering runs across all messages, so a PNG that comes second is `image-2.png`.
    const files = messages.flatMap(imagesOf).map(({ type, base64 }, at) => ({
      name: `image-${at + 1}.${type.replace('image/', '')}`,
      base64: `data:${type};base64,${base64}`,
    }))
    if (files.length === 0) return super.body(messages, options)
    // Copies keep only the text, so images aren't sent twice and the caller's messages stay
    // unchanged.
    const texts = messages.map((message) => ({
      ...message,
      content: textOf(message),
      contentBlocks: undefined,
    }))
    return { ...super.body(texts, options), files }
  }
}
