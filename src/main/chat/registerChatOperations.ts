import { cloudPaths } from '../../shared/deployment'
import type { ChatRequest } from '../../shared/hostApi/chat'
import { failure, type OperationResult } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import { askCloud } from '../cloud/client/cloudClient'
import { explainModelFailure } from '../models/request/ModelError'
import { modelRegistry } from '../models/choice/modelRegistry'
import { type DocumentServices, writeDocument } from './document'
import { exportConversation } from './export'

/** Answers `chat.*` and `deepseek.*`. */
export function registerChatOperations(bridge: Bridge, documents: Omit<DocumentServices, 'announce'>): void {
  bridge.handle('chat', {
    send: answerChat,
    sendStream: answerChat,
    exportConversation,
    genDocFromStream: (...document) => {
      const window = bridge.callingWindow()
      const announce: DocumentServices['announce'] = (artifact, preview) => {
        if (!window) return
        bridge.send(window, 'artifact', 'onGenerated', artifact)
        bridge.send(window, 'docx', 'onPreviewUpdate', preview)
      }
      return writeDocument({ ...documents, announce }, ...document)
    },
  })
  bridge.handle('deepseek', { newConversation: beginHostedConversation })
}

/** One answer to a conversation, without tools and without a task. */
async function answerChat({
  messages,
  ...choice
}: ChatRequest): Promise<OperationResult<{ content: string }>> {
  try {
    const { content } = await modelRegistry.createProvider(choice).chat(messages)
    return { success: true, data: { content } }
  } catch (error) {
    return failure(explainModelFailure(error) ?? error, '模型没有回答')
  }
}

/** The cloud service forgets what was said in its own chat so far. */
async function beginHostedConversation(): Promise<OperationResult> {
  const reply = await askCloud(cloudPaths.conversations, { method: 'POST', timeoutMs: 15_000 })
  if (reply.kind === 'answer') return { success: true }
  return failure(reply.kind === 'refused' ? reply.error : undefined, '云服务没有开始新对话')
}
