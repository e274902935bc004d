/*
 * Connects the page's chat calls to the functions that answer, export and write documents. Sending
 * and streaming share one function, so a streamed request gets its whole answer in a single
 * result. The window is looked up when a document is requested, before the writing starts.
 */
import type { Bridge } from '../bridge/bridge'
import { type DocumentServices, writeDocument } from './document'
import { exportConversation } from './export'
import { beginHostedConversation } from './hostedConversation'
import { answerChat } from './plainChat'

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
