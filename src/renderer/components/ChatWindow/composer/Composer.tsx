/*
 * Lets the user write a message, attach files and choose how it is answered. The outer component
 * reduces the conversation to its settings and one flag, so that the memoized input area is left
 * alone while messages change. The typed text lives in the chat store by conversation, and sending
 * reads it from there. A send then becomes an answer to the running task's open question, a new
 * message, or just a hint that something is still running.
 */
import { memo, useEffect, useMemo, useRef, useState, type FocusEvent } from 'react'
import type { DecisionPrompt } from '../../../../shared/agent/events'
import type { ConversationPart, ConversationSettings } from '../../../../shared/conversation'
import type { AgentDefinition } from '../../../../shared/hostApi/agentManager'
import { usePageEvent } from '../../../pageEvents'
import { taskById, useTaskStore } from '../../../stores/tasks/useTaskStore'
import { Button } from '../../controls/buttons/Button'
import { workAreaRef } from '../../controls/layout/workAreas'
import { showToast } from '../../controls/overlays/Toast'
import { attachmentsOf } from '../state/attachments'
import { setDraft, removeFromDraft, useChatStore } from '../state/chatStore'
import { sendMessage } from '../sending/sendMessage'
import { stopRun } from '../sending/stopRun'
import { useRun } from '../sending/useRun'
import { modelOfAgent } from '../../../stores/agents/agentTaskOptions'
import { useAgent } from '../../../stores/agents/customAgents'
import { AttachmentBar } from './attachments/AttachmentBar'
import { DropArea } from './attachments/DropArea'
import { allAttached, attachFromEditor, restoreAttachments } from './attachments/readAttachments'
import { ContextMeter } from './ContextMeter'
import { FolderPicker } from './FolderPicker'
import { ModeMenu } from './ModeMenu'
import { ModelMenu } from './models/ModelMenu'
import { ReferencePicker } from './pickers/ReferencePicker'
import { SkillPicker } from './pickers/SkillPicker'
import { SendControls } from './SendControls'
import { TextInput, type Picker } from './TextInput'
import { keptState } from '../transcript/parts/useKeptState'
import { describePick, finished, type RequirementPick } from '../transcript/questions/requirementPick'
import { TeamButton } from '../team/TeamButton'
import { useTeamConfig } from '../team/teamConfig'
import { ToolsBar } from './ToolsBar'
import './composer.css'

/**
 * The `team` entry is picked by a condition rather than by the mode alone; a mode without an entry
 * falls back to `craft`.
 */
const placeholders: Record<string, string> = {
  chat: '提问或输入 "/"快捷命令',
  craft: '描述你的需求，AI 将自动生成代码...',
  plan: '描述复杂任务，AI 将先生成计划...',
  team: '描述任务，团队的每个角色会依次完成自己的部分（点团队的名字可以更换）...',
}

/** The input area: the message and the settings for answering it, such as mode, folder and model. */
export function Composer({ conversation }: { conversation: ConversationPart }) {
  const { id, mode, workspacePath, workspaceName, agentId, messages } = conversation
  // `memo` compares props by identity, so this object must stay the same until a setting changes.
  // A further setting has to be added both to the object and to the dependencies, or the input
  // area would keep a stale value.
  const settings = useMemo(
    () => ({ id, mode, workspacePath, workspaceName, agentId }),
    [id, mode, workspacePath, workspaceName, agentId],
  )
  const isAsked = messages.at(-1)?.agentPhaseData?.status === 'waiting'
  return <InputArea conversation={settings} isAsked={isAsked} />
}

interface InputAreaProps {
  conversation: ConversationSettings
  /** Whether the last task has ended with a question to the user. */
  isAsked: boolean
}

/** Doesn't depend on the messages, so that it isn't rendered again with each part of an answer. */
const InputArea = memo(function InputArea({ conversation, isAsked }: InputAreaProps) {
  const { id, mode } = conversation
  const { enabled: hasTeam } = useTeamConfig(conversation.workspacePath)
  const agent = useAgent(conversation.agentId)
  // A team is possible only in a mode other than these two and without a custom agent; this
  // decides about both the team button and the placeholder.
  const mayBeTeam = mode !== 'chat' && mode !== 'plan' && !agent
  const run = useRun(id)
  const question = useOpenQuestion(run?.id)
  const [picker, setPicker] = useState<Picker>()
  const input = useRef<HTMLTextAreaElement>(null)
  const focus = () => input.current?.focus()

  useEffect(() => restoreAttachments(id), [id])

  useEffect(() => {
    // The body is the active element when nothing has the focus, so the cursor isn't taken from a
    // field in which the user is typing.
    if (isAsked && document.activeElement === document.body) input.current?.focus()
  }, [isAsked])

  usePageEvent('menu:file:new-chat', focus)
  usePageEvent('ai-chat:add', (part) => void attachFromEditor(id, part).then(focus))

  const closePicker = () => {
    setPicker(undefined)
    focus()
  }
  // Serves the Enter key, the send button and the team button, of which only the last may pass
  // roles. During a run, text goes out if a question is open; files alone don't count as an answer
  // and lead to the hint below.
  const send = async (roleIds?: readonly string[]) => {
    // Files may still be being read. The draft and the attachments are fetched after this wait, so
    // that they include what was added meanwhile.
    await allAttached()
    const text = useChatStore.getState().drafts[id]?.trim() ?? ''
    const files = attachmentsOf(id)
    // Has to come before the check for a run, which would otherwise turn every answer away.
    if (run && question && text) return replyToPrompt(id, run.id, question, text)
    if (!text && files.length === 0) return
    // Nothing has been cleared yet, so the text stays in the field for later.
    if (run) return showToast('还在进行中：结束或停止后就能发送')
    closePicker()
    await sendMessage(id, { text, files, roleIds })
  }
  const stop = () => {
    focus() // the stop button disappears
    void stopRun(id)
  }
  const toggle = (wanted: Picker) => {
    // Asking for the picker that is already open closes it.
    setPicker(picker === wanted ? undefined : wanted)
    focus()
  }
  /** Closes the picker when the focus moves elsewhere in the window. */
  const leave = ({ currentTarget, relatedTarget }: FocusEvent) => {
    // When the whole window loses the focus, `relatedTarget` is null too, but
    // `document.hasFocus()` is false, so the picker survives a switch to another program.
    if (picker && !currentTarget.contains(relatedTarget) && document.hasFocus()) setPicker(undefined)
  }
  return (
    <div ref={workAreaRef} className="chat-input-area" onBlur={leave}>
      <DropArea conversationId={id} />
      <AttachmentBar conversation={conversation} />
      {picker === 'references' && (
        <ReferencePicker
          conversation={conversation}
          onChosen={() => {
            // Only a choice removes the trigger; closing without one leaves the typed character in
            // the draft.
            dropTrigger(id)
            closePicker()
          }}
          onClose={closePicker}
        />
      )}
      {picker === 'skills' && (
        <SkillPicker
          conversation={conversation}
          onChosen={() => {
            dropTrigger(id)
            closePicker()
          }}
          onClose={closePicker}
        />
      )}
      <div className="composer" onClick={(event) => event.target === event.currentTarget && focus()}>
        <ToolsBar conversationId={id} isQuestion={mode === 'chat'} onReference={() => toggle('references')}>
          {mayBeTeam && <TeamButton conversation={conversation} onSend={send} />}
        </ToolsBar>
        <TextInput
          ref={input}
          conversationId={id}
          placeholder={
            question
              ? '也可以在这里回答上面的问题'
              : isAsked
                ? '在这里回答，然后接着做'
                : (placeholders[hasTeam && mayBeTeam ? 'team' : mode] ?? placeholders.craft!)
          }
          picker={picker}
          onPicker={setPicker}
          onSend={() => void send()}
        />
        <div className="composer-bar">
          <ModeMenu conversation={conversation} />
          {agent && modelOfAgent(agent) ? <AgentModel agent={agent} /> : <ModelMenu />}
          <Button
            kind="quiet"
            icon="Scissors"
            title="选择技能（也可输入 / 唤起）"
            onClick={() => toggle('skills')}
          >
            <span>技能</span>
          </Button>
          <FolderPicker conversation={conversation} />
          <ContextMeter conversationId={id} isQuestion={mode === 'chat'} />
          <SendControls
            conversationId={id}
            run={run}
            isAsked={question !== undefined}
            onSend={() => void send()}
            onStop={stop}
          />
        </div>
      </div>
    </div>
  )
})

/** Shows the agent's own model. It is changed in the agent's settings. */
const AgentModel = ({ agent: { name, model } }: { agent: AgentDefinition }) => (
  <Button
    kind="quiet"
    className="composer-model"
    disabled
    title={`智能体「${name}」用自己的模型，可以在编辑它时更改`}
  >
    <span>{model}</span>
  </Button>
)

/** Removes the character that opened the picker, because it isn't part of the message. */
function dropTrigger(conversationId: string): void {
  const text = useChatStore.getState().drafts[conversationId] ?? ''
  // Only a trigger at the very end goes: "see @" becomes "see ", while "a/b" is unchanged. The
  // check is needed because a picker can also be opened by its button, with no character typed.
  if (/[@/]$/.test(text)) setDraft(conversationId, text.slice(0, -1))
}

/** Sends the typed text as the answer to the agent's question. For a folder, the user has to use the folder picker. */
async function replyToPrompt(
  conversationId: string,
  taskId: string,
  { promptId, items = [] }: DecisionPrompt,
  text: string,
) {
  // Options ticked in the question's list are kept under the prompt's ID. They are looked up only
  // for a question that has items; otherwise `pick` is false and the text goes out alone.
  const pick = items.length > 0 && (keptState(promptId) as RequirementPick | undefined)
  const choice = pick && describePick(finished(pick), items)
  // Typing an answer would otherwise lose the ticks, so they are added on a second line.
  const answer = choice ? `${text}\n（我在列表里已经选了：${choice}）` : text
  const reply = await hostApi.agent.respondToPrompt(taskId, answer, undefined, promptId)
  // Returning before the draft is touched keeps the text for the user when the question is no
  // longer open.
  if (!reply.success) return showToast('这个问题已经不需要回答了')
  removeFromDraft(conversationId, text)
  // The reply carries only text, so attached files remain in the bar.
  if (attachmentsOf(conversationId).length > 0) showToast('附件没有一起发出，会随下一条消息发送')
}

/**
 * Takes the latest prompt that accepts text. The selector ignores its argument but is run again on
 * each store change, and the component renders again only if it yields a different prompt.
 */
const useOpenQuestion = (taskId?: string) =>
  useTaskStore(() =>
    taskById(taskId)?.prompts?.findLast(({ type, textInput }) => textInput && type !== 'workspace'),
  )
