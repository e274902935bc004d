import { documentIn } from '../../../../../shared/text/documentIn'
import { changeMessageIn, conversationById } from '../../../../stores/conversations/conversationStore'
import { showToast } from '../../../controls/overlays/Toast'

/**
 * Saves an answer as a Word file if it is a document, which the model marks with a level 1 heading at the start. The
 * answer itself remains in the conversation.
 */
export async function writeWantedDocument(conversationId: string, answerId: string): Promise<void> {
  const answer = conversationById(conversationId)?.messages.find(({ id }) => id === answerId)
  const document = documentIn(answer?.content ?? '')
  if (!answer || document?.level !== 1 || answer.error || answer.isStopped || answer.isCutShort) return
  const written = await hostApi.chat.genDocFromStream(
    document.text,
    document.title,
    'docx',
    undefined,
    conversationId,
  )
  if (!written.success) return
  const { path, mdPath, name, notes } = written
  const generatedFiles = [
    { path: mdPath, name: name.replace(/docx$/, 'md'), type: 'md', changeType: 'added' as const },
    { path, name, type: 'docx', changeType: 'added' as const },
  ]
  changeMessageIn(conversationId, answerId, (message) => ({ ...message, generatedFiles }))
  showToast([...notes, `📄 文档已自动生成: ${name}`].join('\n'))
}
