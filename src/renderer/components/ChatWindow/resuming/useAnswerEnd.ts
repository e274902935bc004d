import type { ChatMessage } from '../../../../shared/conversation'
import { useIsInterrupted } from '../../../stores/answers/answerLock'
import { withoutEmoji } from '../../../../shared/text/withoutEmoji'

/**
 * Returns how an incomplete answer ended: it failed, was stopped, was interrupted when its window closed, or was cut
 * off by the service. Returns undefined for a complete answer.
 */
export const useAnswerEnd = (message: ChatMessage) => answerEnd(message, useIsInterrupted(message))

export function answerEnd(message: ChatMessage, isCutOff = false) {
  const { error, isStopped, isCutShort, cutReason = '模型一次只能写这么长' } = message
  if (error) return { status: 'error' as const, title: '请求失败', reason: withoutEmoji(error) }
  if (isCutOff)
    return { status: 'error' as const, title: '没有写完', reason: '页面刷新或程序退出时，回答中断了' }
  if (isCutShort) return { status: 'cancelled' as const, title: '没有写完', reason: cutReason }
  return isStopped ? { status: 'cancelled' as const, title: '已停止' } : undefined
}
