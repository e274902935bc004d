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

const MAX_IMAGES = 4
const LONG_TEXT = 2000
const MAX_ATTACHED = 50_000
const UNREADABLE = '（二进制/无法读取内容）'
const UNSEEN = '（图片，这里没有它的内容）'

/**
 * Returns a new task's context: the earlier messages of its conversation, and the attachments. `length` is the model's
 * context length in tokens.
 */
export async function taskContext(
  conversation: ConversationPart,
  length: number,
  files?: ChatAttachment[],
): Promise<TaskRequestContext> {
  const { id, workspacePath, approvesPlans, allowedHosts, allowedTools, allowedOverwrites } = conversation
  const room = Math.min(MAX_ATTACHED, length / 3)
  const messages = await allBefore(conversation)
  return {
    conversationId: id,
    workspacePath,
    approvesPlans,
    allowedHosts,
    allowedTools,
    allowedOverwrites,
    earlierMessages: messages.flatMap((message) => toEarlierMessages(message, room)),
    ...filesForAgent(files, filesSinceLastTask(messages), room),
  }
}

/** Returns all messages. Usually only the last ones of a conversation are loaded. */
async function allBefore({ id, messages }: ConversationPart): Promise<ChatMessage[]> {
  const last = messages.at(-1)
  if (!last) return []
  const all: ChatMessage[] = []
  for await (const some of messagesOf(id)) all.push(...some)
  return all.slice(0, all.findIndex((message) => message.id === last.id) + 1)
}

/** Returns the files of questions that were answered without tools. No task has stored them for the agent yet. */
function filesSinceLastTask(messages: ChatMessage[]): ChatAttachment[] {
  const last = messages.findLastIndex((message) => taskIdOf(message) !== undefined)
  return messages.slice(last + 1).flatMap(({ files = [] }) => files)
}

function toEarlierMessages(message: ChatMessage, room: number): EarlierMessage[] {
  const { role, files = [] } = message
  if (role === 'system') return []
  const longest = longestOf(files, room)
  const sent = files.map((file) =>
    asText(file.type === 'image' ? { ...file, content: UNSEEN } : shortened(file, longest)),
  )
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

/** Returns how much text of each file is sent. */
const longestOf = (files: ChatAttachment[], room: number): number =>
  Math.max(LONG_TEXT, Math.floor(room / files.filter(({ type }) => type !== 'image').length))

/**
 * Converts attachments for a task: images for the model to look at, and all other files as text. The text of `earlier`
 * files is in the earlier messages.
 */
function filesForAgent(
  files: ChatAttachment[] = [],
  earlier: ChatAttachment[],
  room: number,
): TaskRequestContext {
  const texts = files.filter(({ type }) => type !== 'image')
  const longest = longestOf(files, room)
  const images = [...files, ...earlier].flatMap(({ type, name, content }) =>
    type === 'image' && content?.startsWith('data:') ? [{ name, dataUrl: content }] : [],
  )
  return {
    ...(texts.length > 0 && {
      conversationContext: `用户上传了 ${texts.length} 个文件，内容如下：\n${texts.map((file) => asText(shortened(file, longest))).join('\n')}`,
    }),
    attachedFiles: [...files, ...earlier].flatMap(asFile),
    ...(images.length > 0 && { visionAttachments: images.slice(0, MAX_IMAGES) }),
  }
}

/**
 * Returns binary attachments, and long texts without a path, as files, because long texts are cut when a conversation
 * is compacted.
 */
function asFile({ type, name, base64, path, content = '' }: ChatAttachment): AttachedFile[] {
  if (base64) return [{ name, base64 }]
  if (type === 'image' || path || content.length < LONG_TEXT) return []
  return [{ name, base64: bytesToBase64(new TextEncoder().encode(content)) }]
}

/** Cuts a long text. The model can read the rest from the file. */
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
