import { useState } from 'react'
import { taskIdOf, type ChatMessage } from '../../../../../shared/conversation'
import { useAnswer } from '../../../../stores/answers/useAnswerStore'
import { isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { useTask } from '../../../../stores/tasks/useTaskStore'
import { Button, IconButton } from '../../../controls/buttons/Button'
import { showToast } from '../../../controls/overlays/Toast'
import { Unfinished } from '../../resuming/Unfinished'
import { useAnswerEnd } from '../../resuming/useAnswerEnd'
import { answerAgain } from '../../sending/questions/answerQuestion'
import { sendForUser } from '../../sending/sendMessage'
import { answerOf } from '../../../../stores/tasks/outcome'
import { AnswerActivity } from './AnswerActivity'
import { copyMessage } from './actions/copyMessage'
import { regenerateAnswer } from './actions/regenerateAnswer'
import { useChatStore } from '../../state/chatStore'
import { exportAnswer } from './actions/exportAnswer'
import { MessageStats } from './usage/MessageStats'
import { sendMessageFeedback } from './actions/sendMessageFeedback'

interface AnswerFootProps {
  message: ChatMessage
  /** Whether this is the last message. */
  isLast: boolean
  /**
   * Whether this is the answer to the user's last question. It isn't if a task continued after the question had been
   * answered.
   */
  isReply: boolean
}

/** The buttons and statistics below an answer, both for plain answers and for those of tasks. */
export function AnswerFoot({ message: stored, isLast, isReply }: AnswerFootProps) {
  const message = useAnswer(stored)
  const task = useTask(taskIdOf(message))
  if (message.isStreaming) return <AnswerActivity id={message.id} />
  if (task && !isOver(task)) return null
  return <EndedAnswerFoot message={stored} isLast={isLast} isReply={isReply} task={task} />
}

function EndedAnswerFoot({ message, isLast, isReply, task }: AnswerFootProps & { task?: AgentTask }) {
  const end = useAnswerEnd(message)
  if (message.isStreaming && !end) return null // another window is writing the answer
  const text = message.content && task ? answerOf(task) : message.content
  return (
    <>
      {end && (
        <Unfinished {...end} isLast={isLast}>
          <ContinueOrRetry message={message} />
        </Unfinished>
      )}
      <footer className="message-actions">
        {text && (
          <AnswerButtons text={text} message={message} canAskAgain={isLast && isReply && !end} task={task} />
        )}
        <MessageStats message={message} task={task} />
      </footer>
    </>
  )
}

/** A button to continue an answer that reached the length limit, or to request any other unfinished answer again. */
function ContinueOrRetry({ message }: { message: ChatMessage }) {
  const goOn = () => {
    const { activeId } = useChatStore.getState()
    void (message.isCutShort ? sendForUser(activeId, '继续') : answerAgain(activeId, message))
  }
  return <Button onClick={goOn}>{message.isCutShort ? '继续' : '重新回答'}</Button>
}

interface AnswerButtonsProps {
  text: string
  message: ChatMessage
  canAskAgain: boolean
  task?: AgentTask
}

function AnswerButtons({ text, message, canAskAgain, task }: AnswerButtonsProps) {
  const vote = (kind: 'up' | 'down') => ({
    'aria-pressed': message.feedback === kind,
    onClick: () => sendMessageFeedback(message, kind),
  })
  const files = task?.files ?? message.generatedFiles ?? []
  return (
    <>
      <IconButton icon="ClipboardList" size={14} label="复制" onClick={() => copyMessage(text)} />
      {canAskAgain && (
        <IconButton
          icon="RefreshCw"
          size={14}
          label="重新生成"
          onClick={() => regenerateAnswer(useChatStore.getState().activeId)}
        />
      )}
      <IconButton icon="ThumbsUp" size={14} label="赞" {...vote('up')} />
      <IconButton icon="ThumbsDown" size={14} label="踩" {...vote('down')} />
      {files.length === 0 && !task?.toolCallsCount && (
        <ExportButton onExport={() => exportAnswer(text, message, task)} />
      )}
    </>
  )
}

/** Exports the answer as a file. After that, the file is listed above, and the button is hidden. */
function ExportButton({ onExport }: { onExport(): Promise<string | undefined> }) {
  const [isWriting, setWriting] = useState(false)
  const write = async () => {
    setWriting(true)
    const problem = await onExport()
    setWriting(false)
    if (problem) showToast(problem)
  }
  return (
    <Button kind="quiet" disabled={isWriting} onClick={write}>
      {isWriting ? '正在导出…' : '导出 Word'}
    </Button>
  )
}
