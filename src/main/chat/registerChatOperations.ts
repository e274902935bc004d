/*
 * Connects the page's chat calls to streaming, export, feedback and document writing, and lets the
 * page reset the cloud service's own chat. The services for documents are passed in, except for
 * the page notification, which is built for each call because it depends on the calling window.
 */
import { cloudPaths } from '../../shared/deployment'
import type { ChatApi } from '../../shared/hostApi/chat'
import { failure, type OperationResult } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import { askCloud } from '../cloud/client/cloudClient'
import { ChatStreams } from './ChatStreams'
import { type DocumentServices, writeDocument } from './document'
import { exportConversation } from './export'

/** Registers the handlers of `chat.*` and `deepseek.*`. */
export function registerChatOperations(
  bridge: Bridge,
  { sendFeedback, ...documents }: Omit<DocumentServices, 'notifyPage'> & Pick<ChatApi, 'sendFeedback'>,
): void {
  // One ChatStreams object serves every call, because stopping a stream must find the controller
  // that starting it has stored.
  bridge.handle('chat', {
    ...new ChatStreams(bridge).handlers,
    exportConversation,
    sendFeedback,
    genDocFromStream: (...document) => {
      const window = bridge.callingWindow()
      const notifyPage: DocumentServices['notifyPage'] = (artifact, preview) => {
        // Without a window the document is still written and returned; only the two events are
        // left out.
        if (!window) return
        bridge.send(window, 'artifact', 'onGenerated', artifact)
        bridge.send(window, 'docx', 'onPreviewUpdate', preview)
      }
      return writeDocument({ ...documents, notifyPage }, ...document)
    },
  })
  bridge.handle('deepseek', { newConversation: beginHostedConversation })
}

/** Starts a new conversation in the cloud service's own chat, which then ignores all previous messages. */
async function beginHostedConversation(): Promise<OperationResult> {
  const reply = await askCloud(cloudPaths.conversations, { method: 'POST', timeoutMs: 15_000 })
  if (reply.kind === 'answer') return { success: true }
  // Only a refusal carries an error text of its own; other failed replies get the general message.
  return failure(reply.kind === 'refused' ? reply.error : undefined, '云服务没有开始新对话')
}
