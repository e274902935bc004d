import type { ChatAttachment, ChatMessage } from '../../../../../shared/conversation'
import type { ChatRequestMessage, AttachedFile } from '../../../../../shared/hostApi/chat'
import { bytesToBase64 } from '../../../../../shared/text/bytesToBase64'
import { getSystemPrompt } from '../../../../services/models/aiConfig'
import { formatMemoriesPrompt, getCachedMemories } from '../../../../services/memoriesClient'
import { contentOf } from './contentOf'
import { withTimeout } from '../withTimeout'

const NO_TOOLS = `你在「对话」方式里，只回答，没有工具：不要声称读写了文件、运行了命令或查了网页。
用户要文档时写出全文，程序会把它存成文件。做网页、改代码、处理文件、运行命令，这个程序的「智能体」方式都能做：用户想要这些时，请他在输入框下方换成「智能体」再说一次。`

/** A level 1 heading marks an answer that will be saved as a document. */
const DOCUMENT_HEADING =
  '用户要一份文档（通知、合同、报告、方案等，包括 Word 文件）时，程序会把你的回答存成 Word 文件交给用户：不要说自己不能生成文件，只写文档本身，第一行是「# 文档标题」。其他回答不用一级标题。'

/** Returns the model request for an answer to the last of these messages. */
export async function questionMessages(history: ChatMessage[]): Promise<ChatRequestMessage[]> {
  const memories = formatMemoriesPrompt(await withTimeout(getCachedMemories(), undefined))
  const system = [getSystemPrompt(), NO_TOOLS, DOCUMENT_HEADING, memories].filter(Boolean).join('\n\n')
  const messages = history.map((message) => ({
    role: message.role,
    content: contentOf(message),
    ...(message.files && { files: message.files.map(toFile) }),
  }))
  return [
    { role: 'system', content: system },
    ...messages.filter(({ content, files }) => content || files?.length),
  ]
}

/** Converts an attachment to a file for the request. Text files are sent like all others. */
const toFile = ({ name, content = '', base64 }: ChatAttachment): AttachedFile => ({
  name,
  base64:
    base64 ??
    (content.startsWith('data:')
      ? content
      : `data:text/plain;base64,${bytesToBase64(new TextEncoder().encode(content))}`),
})
