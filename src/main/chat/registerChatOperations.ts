import { cloudPaths } from '../../shared/deployment'
import type { ChatApi } from '../../shared/hostApi/chat'
import { failure, type OperationResult } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import { askCloud } from '../cloud/client/cloudClient'
import { ChatStreams } from './ChatStreams'
import { type DocumentServices, writeDocument } from './document'
import { exportConversation } from './export'

/** Answers `chat.*` and `deepseek.*`. */
export function registerChatOperations(
  bridge: Bridge,
  { sendFeedback, ...documents }: Omit<DocumentServices, 'announce'> & Pick<ChatApi, 'sendFeedback'>,
): void {
  bridge.handle('chat', {
    ...new ChatStreams(bridge).answers,
    exportConversation,
    sendFeedback,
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

/** The cloud service forgets what was said in its own chat so far. */
async function beginHostedConversation(): Promise<OperationResult> {
  const reply = await askCloud(cloudPaths.conversations, { method: 'POST', timeoutMs: 15_000 })
  if (reply.kind === 'answer') return { success: true }
  return failure(reply.kind === 'refused' ? reply.error : undefined, '云服务没有开始新对话')
}
