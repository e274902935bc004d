import { useState } from 'react'
import { taskIdOf, type ChatMessage } from '../../../../../shared/conversation'
import { useAnswer } from '../../../../stores/answers/useAnswerStore'
import { isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button, IconButton } from '../../../controls/buttons/Button'
import { showToast } from '../../../controls/overlays/Toast'
import { Unfinished } from '../../resuming/Unfinished'
import { useAnswerEnd } from '../../resuming/useAnswerEnd'
import { answerAgain } from '../../sending/questions/answerQuestion'
import { sayForUser } from '../../sending/sendMessage'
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
  /** Whether nothing follows it. */
  isLast: boolean
  /** Whether it answers the user's last question, unlike a task that went on after that had its answer. */
  isReply: boolean
}

/** What can be done with an answer once it is there, and what it took. A task's answer has the same. */
export function AnswerFoot({ message: stored, isLast, isReply }: AnswerFootProps) {
  const message = useAnswer(stored)
  const task = useTaskStore(({ tasks }) => tasks.find(({ id }) => id === taskIdOf(message)))
  if (message.isStreaming) return <AnswerActivity id={message.id} />
  if (task && !isOver(task)) return null
  return <EndedAnswerFoot message={stored} isLast={isLast} isReply={isReply} task={task} />
}

function EndedAnswerFoot({ message, isLast, isReply, task }: AnswerFootProps & { task?: AgentTask }) {
  const end = useAnswerEnd(message)
  if (message.isStreaming && !end) return null // another window writes it
  const text = message.content && task ? answerOf(task) : message.content
  return (
    <>
      {end && (
        <Unfinished {...end} isLast={isLast}>
          <WayOn message={message} />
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

/** What the model could not write at once comes with the next answer; any other is asked for again. */
function WayOn({ message }: { message: ChatMessage }) {
  const goOn = () => {
    const { activeId } = useChatStore.getState()
    void (message.isCutShort ? sayForUser(activeId, '继续') : answerAgain(activeId, message))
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

/** Once there is a file, it stands above with the others. */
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
