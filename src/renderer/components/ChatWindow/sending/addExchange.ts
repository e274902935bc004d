import type { ChatAttachment, ChatMessage } from '../../../../shared/conversation'
import { changeOnceStored } from '../../../stores/conversations/conversationStore'
import { NEW_TITLE, removeFromDraft } from '../state/chatStore'

/** The content of a message that has only attachments. */
const NO_WORDS = '[图片/文件]'

/** Returns what the user has typed in a message. */
export const typedTextOf = ({ content }: ChatMessage): string => (content === NO_WORDS ? '' : content)

export interface Exchange {
  userText?: string
  files?: ChatAttachment[]
  answer: ChatMessage
  /** The title for a new conversation; by default, it is taken from the user's text. */
  title?: string
}

/** Adds the user's message, if any, and an empty answer. The first message becomes the conversation's title. */
export async function addExchange(
  conversationId: string,
  { userText, files, answer, title }: Exchange,
): Promise<void> {
  const { timestamp } = answer
  const question = userText === undefined ? [] : [newQuestion(timestamp, userText, files)]
  await changeOnceStored(conversationId, (conversation) => ({
    ...conversation,
    title: conversation.messages.length === 0 ? (title ?? titleFrom(userText ?? '')) : conversation.title,
    messages: [...conversation.messages, ...question, answer],
  }))
  if (userText !== undefined) removeFromDraft(conversationId, userText, files)
}

export function newQuestion(timestamp: number, userText: string, files: ChatAttachment[] = []): ChatMessage {
  return {
    id: `u-${timestamp}`,
    role: 'user',
    content: userText || NO_WORDS,
    timestamp,
    ...(files.length > 0 && { files }),
    referencedFiles: referencesIn(userText),
  }
}

/** Returns the names mentioned with "@", or undefined without any. An "@" inside an e-mail address is ignored. */
export function referencesIn(userText: string): string[] | undefined {
  const names = [...userText.matchAll(/(?<![\w.+-])@(\S+)/g)].map(([, name = '']) => name)
  return names.length > 0 ? names : undefined
}

export function newAnswer(fields: Partial<ChatMessage>): ChatMessage {
  const timestamp = Date.now()
  return { id: `a-${timestamp}`, role: 'assistant', content: '', timestamp, ...fields }
}

function titleFrom(text: string): string {
  const characters = [...text.replace(/\s+/g, ' ').trim()]
  if (characters.length === 0) return NEW_TITLE
  return characters.length > 30 ? `${characters.slice(0, 30).join('')}...` : characters.join('')
}
