import type { EarlierMessage, TaskRequestContext } from '../../../../../shared/agent/taskRequest'
import {
  lastingId,
  taskIdOf,
  type ChatAttachment,
  type ChatMessage,
  type ConversationPart,
} from '../../../../../shared/conversation'
import type { AttachedFile } from '../../../../../shared/hostApi/chat'
import { bytesToBase64 } from '../../../../../shared/text/bytesToBase64'
import { messagesOf } from '../../../../stores/conversations/conversationStore'
import { contentOf } from '../questions/contentOf'

const MOST_IMAGES = 4
const LONG_TEXT = 2000
const MOST_ATTACHED = 50_000
const UNREADABLE = '（二进制/无法读取内容）'
const UNSEEN = '（图片，这里没有它的内容）'

/**
 * What a new task is told of its conversation, as this was before, and what was sent along with the goal. The model can
 * read `length` tokens at once.
 */
export async function taskContext(
  conversation: ConversationPart,
  length: number,
  files?: ChatAttachment[],
): Promise<TaskRequestContext> {
  const { id, workspacePath, approvesPlans } = conversation
  return {
    conversationId: id,
    workspacePath,
    approvesPlans,
    earlierMessages: (await allBefore(conversation)).flatMap(asEarlier),
    ...filesForAgent(files, Math.min(MOST_ATTACHED, length / 3)),
  }
}

/** As a rule only the last messages of a conversation have been read. */
async function allBefore({ id, messages }: ConversationPart): Promise<ChatMessage[]> {
  const last = messages.at(-1)
  if (!last) return []
  const all: ChatMessage[] = []
  for await (const some of messagesOf(id)) all.push(...some)
  return all.slice(0, all.findIndex((message) => message.id === last.id) + 1)
}

function asEarlier(message: ChatMessage): EarlierMessage[] {
  const { role, files = [] } = message
  if (role === 'system') return []
  const sent = files.map((file) => asText(file.type === 'image' ? { ...file, content: UNSEEN } : file))
  const said = contentOf(message)
  const content = [said, ...sent].filter(Boolean).join('\n')
  return [
    {
      id: lastingId(message),
      role,
      content,
      taskId: taskIdOf(message),
      ...(sent.length > 0 && { said }),
    },
  ]
}

/** What was sent along, as a task gets it: images to look at, and all else as text. */
function filesForAgent(files: ChatAttachment[] = [], room: number): TaskRequestContext {
  const texts = files.filter(({ type }) => type !== 'image')
  const longest = Math.max(LONG_TEXT, Math.floor(room / texts.length))
  const images = files.flatMap(({ type, name, content }) =>
    type === 'image' && content?.startsWith('data:') ? [{ name, dataUrl: content }] : [],
  )
  return {
    ...(texts.length > 0 && {
      conversationContext: `用户上传了 ${texts.length} 个文件，内容如下：\n${texts.map((file) => asText(shortened(file, longest))).join('\n')}`,
    }),
    attachedFiles: files.flatMap(asFile),
    ...(images.length > 0 && { visionAttachments: images.slice(0, MOST_IMAGES) }),
  }
}

/** Returns binary attachments, and long texts without a path, as files: shortening a conversation cuts long texts. */
function asFile({ type, name, base64, path, content = '' }: ChatAttachment): AttachedFile[] {
  if (base64) return [{ name, base64 }]
  if (type === 'image' || path || content.length < LONG_TEXT) return []
  return [{ name, base64: bytesToBase64(new TextEncoder().encode(content)) }]
}

/** A long text and what is no text lie in files, from which the model can read what is left out here. */
function shortened(file: ChatAttachment, longest: number): ChatAttachment {
  const { content = '', base64 } = file
  if (!content && base64) return { ...file, content: '（不是纯文本，用工具读取存好的文件）' }
  if (content.length <= longest) return file
  const beginning = content.slice(0, longest)
  const end = beginning.lastIndexOf('\n')
  // Half a line of a table would be a wrong value. A text without line ends has no better place.
  const shown = end > 0 ? beginning.slice(0, end) : beginning
  const place = end > 0 ? `从第 ${shown.split('\n').length + 1} 行起` : ''
  const notice = `…（全文 ${content.length} 字，这里只有开头，其余用工具${place}从文件中读取）`
  return { ...file, content: `${shown}\n${notice}` }
}

const asText = ({ name, path = name, content }: ChatAttachment) => `=== ${path} ===\n${content ?? UNREADABLE}`
