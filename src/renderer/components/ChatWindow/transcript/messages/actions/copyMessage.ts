import { copyToClipboard } from '../../../../controls/buttons/copyToClipboard'
import { showToast } from '../../../../controls/overlays/Toast'
import { messagesOf } from '../../../../../stores/conversations/conversationStore'

/** Says that it was copied only once it was. */
async function copy(text: string, done: string): Promise<void> {
  showToast((await copyToClipboard(text)) ? done : '没有复制成功')
}

export const copyMessage = (text: string): Promise<void> => copy(text, '已复制到剪贴板')

export async function copyAllMessages(conversationId: string): Promise<void> {
  const texts: string[] = []
  for await (const messages of messagesOf(conversationId))
    for (const { role, content } of messages)
      texts.push(`## ${role === 'user' ? '用户' : 'AI'}\n\n${content}`)
  if (texts.length > 0) await copy(texts.join('\n\n---\n\n'), '已复制所有消息')
}
