import { changeMessageIn, conversationById } from '../../../../stores/conversations/conversationStore'
import { showToast } from '../../../controls/overlays/Toast'

/** The model begins a document with its title, and nothing else with a heading of the first level. */
const documentTitle = /^\s*# +(.+)/

/** An answer that is a document is kept as a file, too. A failure costs only that copy. */
export async function writeWantedDocument(conversationId: string, answerId: string): Promise<void> {
  const answer = conversationById(conversationId)?.messages.find(({ id }) => id === answerId)
  const title = documentTitle.exec(answer?.content ?? '')?.[1]
  if (!answer || !title || answer.error || answer.isStopped || answer.isCutShort) return
  const plainTitle = title.replace(/[*_`#]/g, '').trim()
  const written = await hostApi.chat.genDocFromStream(answer.content, plainTitle, 'docx')
  if (!written.success) return
  const { path, mdPath, name } = written
  const generatedFiles = [
    { path: mdPath, name: name.replace(/docx$/, 'md'), type: 'md', changeType: 'added' as const },
    { path, name, type: 'docx', changeType: 'added' as const },
  ]
  changeMessageIn(conversationId, answerId, (message) => ({ ...message, generatedFiles }))
  showToast(`📄 文档已自动生成: ${name}`)
}
