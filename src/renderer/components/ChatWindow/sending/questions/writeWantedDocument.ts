import { changeMessageIn, conversationById } from '../../../../stores/conversations/conversationStore'
import { showToast } from '../../../controls/overlays/Toast'
import { chosenModel } from '../../../../services/models/chosenModel'

const SHORTEST_DOCUMENT = 200
/** Asking the classifier costs a request; other questions can't want a document. */
const mayWantOne = /[写拟撰编出]|起草|生成|制作|整理|文档|\b(?:write|draft|document|report)\b/i

/** When a question wanted a document, its answer is kept as one, too. A failure costs only that copy. */
export async function writeWantedDocument(conversationId: string, answerId: string): Promise<void> {
  const model = chosenModel()
  const messages = conversationById(conversationId)?.messages ?? []
  const at = messages.findIndex(({ id }) => id === answerId)
  const [answer, question = ''] = [messages[at], messages[at - 1]?.content]
  if (!model || !answer || !mayWantOne.test(question)) return
  const { content, error, isStopped, isCutShort } = answer
  if (error || isStopped || isCutShort || content.length <= SHORTEST_DOCUMENT) return
  const kind = await hostApi.agent.classifyIntent({ ...model, goal: question })
  if (!kind.success || kind.category !== 'doc-gen') return
  const written = await hostApi.chat.genDocFromStream(content, kind.docTitle || question.slice(0, 60), 'docx')
  if (!written.success) return
  const { path, mdPath, name } = written
  const generatedFiles = [
    { path: mdPath, name: name.replace(/docx$/, 'md'), type: 'md', changeType: 'added' as const },
    { path, name, type: 'docx', changeType: 'added' as const },
  ]
  changeMessageIn(conversationId, answerId, (message) => ({ ...message, generatedFiles }))
  showToast(`📄 文档已自动生成: ${name}`)
}
