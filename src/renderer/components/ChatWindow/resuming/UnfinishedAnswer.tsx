/*
 * Shows how an incomplete answer ended, with a button to ask for it again. The ending is worked
 * out from the message and from whether its writing was cut off; a complete answer renders
 * nothing.
 */
import type { ChatMessage } from '../../../../shared/conversation'
import { useCutOff } from '../../../stores/answers/answerLock'
import { Button } from '../../controls/Button'
import { answerAgain } from '../sending/questions/answerQuestion'
import { useChatStore } from '../chatStore'
import { withoutEmoji } from '../transcript/withoutEmoji'
import { Unfinished } from './Unfinished'

/** The foot of an answer that failed, was stopped, or was cut off with its window. */
export function UnfinishedAnswer({ message, isLast }: { message: ChatMessage; isLast: boolean }) {
  const isCutOff = useCutOff(message)
  const end = endOf(message, isCutOff)
  if (!end) return null
  return (
    <Unfinished {...end} isLast={isLast}>
      <Button onClick={() => answerAgain(useChatStore.getState().activeId, message)}>重新回答</Button>
    </Unfinished>
  )
}

/**
 * The order decides when several apply: an error wins over a cut-off, and that over a stop. A
 * message with an error that was also stopped is shown as failed.
 */
function endOf({ error, isStopped }: ChatMessage, isCutOff: boolean) {
  if (error) return { status: 'error' as const, title: '请求失败', reason: withoutEmoji(error) }
  if (isCutOff)
    return { status: 'error' as const, title: '没有写完', reason: '页面刷新或程序退出时，回答中断了' }
  return isStopped ? { status: 'cancelled' as const, title: '已停止' } : undefined
}
