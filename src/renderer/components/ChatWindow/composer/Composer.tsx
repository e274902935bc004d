import { useRef, type KeyboardEvent } from 'react'
import { usePageEvent } from '../../../pageEvents'
import { isOver } from '../../../stores/tasks/agentTask'
import type { ConversationPart } from '../../../../shared/conversation'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { Button, IconButton } from '../../controls/Button'
import { Segments } from '../../controls/Tabs'
import { changeConversation } from '../../../stores/conversations/conversationStore'
import { setDraft, takeFromDraft, useChatStore } from '../chatStore'
import { useModelName } from '../sending/chosenModel'
import { FolderPicker } from './FolderPicker'
import { sendMessage } from '../sending/sendMessage'
import './composer.css'

const MODES = [
  { id: 'chat', label: '对话', hint: '直接回答，不动文件' },
  { id: 'craft', label: '智能体', hint: '读写文件、运行命令，把事情做完' },
  { id: 'plan', label: '先规划', hint: '先列出步骤，再动手' },
]

interface ComposerProps {
  conversation: ConversationPart
  onConnectModel(): void
}

/** Where the user says what is wanted, and how, where and by which model it is to be done. */
export function Composer({ conversation, onConnectModel }: ComposerProps) {
  const { id, mode } = conversation
  const text = useChatStore(({ drafts }) => drafts[id] ?? '')
  const runningId = useRunningTask(id)
  const question = useOpenQuestion(runningId)
  const modelName = useModelName()
  const input = useRef<HTMLTextAreaElement>(null)

  usePageEvent('menu:file:new-chat', () => input.current?.focus())

  const send = () => {
    const goal = text.trim()
    if (goal && runningId && question) return void answerQuestion(id, runningId, question.promptId, goal)
    if (!goal || runningId) return
    if (!modelName) return onConnectModel()
    void sendMessage(id, { text: goal })
  }
  const sendOnEnter = (event: KeyboardEvent) => {
    // Enter also takes over what an input method proposes.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing || event.keyCode === 229)
      return
    event.preventDefault()
    send()
  }
  return (
    <div className="chat-input-area">
      <div
        className="composer"
        onClick={(event) => event.target === event.currentTarget && input.current?.focus()}
      >
        <textarea
          ref={input}
          autoFocus
          rows={2}
          value={text}
          aria-label="消息"
          placeholder={
            question
              ? '也可以在这里回答上面的问题'
              : mode === 'chat'
                ? '想问什么？'
                : '想完成什么？说出目标就好'
          }
          onChange={(event) => setDraft(id, event.target.value)}
          onKeyDown={sendOnEnter}
        />
        <div className="composer-bar">
          <Segments
            label="方式"
            choices={MODES}
            current={mode}
            onChange={(mode) => changeConversation(id, (conversation) => ({ ...conversation, mode }))}
          />
          <FolderPicker conversation={conversation} />
          <Button
            kind="quiet"
            className="composer-model"
            data-missing={!modelName || undefined}
            title={modelName ? '更换模型' : '还没有连接模型'}
            onClick={() => onConnectModel()}
          >
            {modelName ?? '连接模型'}
          </Button>
          {runningId ? (
            <Button
              icon="Square"
              className="composer-stop"
              title="停止"
              onClick={() => void hostApi.agent.cancel(runningId)}
            >
              停止
            </Button>
          ) : (
            <IconButton
              icon="ArrowUp"
              label="发送（Enter）"
              className="composer-send"
              disabled={!text.trim()}
              onClick={send}
            />
          )}
        </div>
      </div>
    </div>
  )
}

/** Whoever is asked may answer where all else is said; a folder is better chosen. */
async function answerQuestion(conversationId: string, taskId: string, promptId: string, text: string) {
  const reply = await hostApi.agent.respondToPrompt(taskId, text, undefined, promptId)
  if (reply.success) takeFromDraft(conversationId, text)
}

const useOpenQuestion = (taskId?: string) =>
  useTaskStore(({ tasks }) =>
    tasks
      .find(({ id }) => id === taskId)
      ?.prompts?.findLast(({ type, textInput }) => textInput && type !== 'workspace'),
  )

const useRunningTask = (conversationId: string): string | undefined =>
  useTaskStore(
    ({ tasks }) => tasks.find((task) => task.conversationId === conversationId && !isOver(task))?.id,
  )
