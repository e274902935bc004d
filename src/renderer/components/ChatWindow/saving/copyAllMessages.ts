/*
 * Joins the messages that an export would show into one Markdown text and copies it, leaving the
 * clipboard alone if there are none.
 */
import { copyMessage } from '../transcript/messages/actions/copyMessage'
import { shownMessages } from './readForExport'

export async function copyAllMessages(conversationId: string): Promise<void> {
  const texts: string[] = []
  for await (const { message, content } of shownMessages(conversationId))
    texts.push(`## ${message.role === 'user' ? '用户' : 'AI'}\n\n${content}`)
  if (texts.length > 0) await copyMessage(texts.join('\n\n---\n\n'), '已复制所有消息')
}
