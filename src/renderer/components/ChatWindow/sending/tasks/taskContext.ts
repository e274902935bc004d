import type { EarlierMessage, TaskRequestContext } from '../../../../../shared/agent/requests'
import {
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
const UNREADABLE = '（二进制/无法读取内容）'

/** What a new task is told of its conversation, as this was before, and what was sent along with the goal. */
export async function taskContext(
  conversation: ConversationPart,
  files?: ChatAttachment[],
): Promise<TaskRequestContext> {
  const { id, workspacePath, approvesPlans } = conversation
  return {
    conversationId: id,
    workspacePath,
    approvesPlans,
    earlierMessages: (await allBefore(conversation)).flatMap(asEarlier),
    ...filesForAgent(files),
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
  const { id, role, files = [] } = message
  if (role === 'system') return []
  const texts = files.filter(({ type }) => type !== 'image').map(asText)
  const content = [contentOf(message), ...texts].filter(Boolean).join('\n')
  return [{ id, role, content, taskId: taskIdOf(message) }]
}

/** What was sent along, as a task gets it: images to look at, and all else as text. */
function filesForAgent(files: ChatAttachment[] = []): TaskRequestContext {
  const texts = files.filter(({ type }) => type !== 'image')
  const images = files.flatMap(({ type, name, content }) =>
    type === 'image' && content?.startsWith('data:') ? [{ name, dataUrl: content }] : [],
  )
  return {
    ...(texts.length > 0 && {
      conversationContext: `用户上传了 ${texts.length} 个文件，内容如下：\n${texts.map(asText).join('\n')}`,
    }),
    attachedFiles: files.flatMap(asFile),
    ...(images.length > 0 && { visionAttachments: images.slice(0, MOST_IMAGES) }),
  }
}

/** What is no text, and a long text that lies nowhere: a long conversation keeps only its beginning. */
function asFile({ type, name, base64, path, content = '' }: ChatAttachment): AttachedFile[] {
  if (base64) return [{ name, base64 }]
  if (type === 'image' || path || content.length < LONG_TEXT) return []
  return [{ name, base64: bytesToBase64(new TextEncoder().encode(content)) }]
}

const asText = ({ name, path = name, content }: ChatAttachment) => `=== ${path} ===\n${content ?? UNREADABLE}`
