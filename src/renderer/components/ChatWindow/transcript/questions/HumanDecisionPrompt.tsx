/*
 * Asks the user a question of the agent and sends the answer to the main process. A prompt with
 * several selectable items gets the requirement picker, and other prompts get option buttons with
 * an optional text field. Both ways end in the same answer function, which locks the whole
 * fieldset, stores folder trust if the question is about it, and sends the choice. A tool call
 * that the question is about is shown above, drawn with the helpers of the transcript.
 */
import { useRef, useState, type KeyboardEvent } from 'react'
import {
  AI_DECIDES,
  encodeRequirements,
  OTHER_REQUIREMENTS,
  type RequirementChoice,
} from '../../../../../shared/agent/decisionAnswer'
import type { AgentStep, DecisionPrompt } from '../../../../../shared/agent/events'
import { changeConversation } from '../../../../stores/conversations/conversationStore'
import { taskById } from '../../../../stores/tasks/useTaskStore'
import { setTrust } from '../../../../storage/folderTrust'
import { Button } from '../../../controls/buttons/Button'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { Card } from '../../../controls/layout/Card'
import { TextArea } from '../../../controls/Fields'
import { pathExists } from '../../../controls/files/pathExists'
import { chooseFolder } from '../../state/chatStore'
import { isComposing } from '../../../controls/isComposing'
import { Icon } from '../../../../theme/Icon'
import { CallDetails, CommandDetails } from '../tools/CallDetails'
import { CallTarget } from '../tools/CallTarget'
import { describeCall, isCommand } from '../tools/toolTexts'
import { DiffView, LineCounts } from '../../../Diff/DiffView'
import { useKeptState } from '../parts/useKeptState'
import { withoutEmoji } from '../../../../../shared/text/withoutEmoji'
import { RequirementPicker } from './RequirementPicker'
import './questions.css'

/**
 * The index is given only for a listed option. Typed text, a browsed folder, a set of requirements
 * and leaving the choice to the agent come without one.
 */
type Answer = (choice: string, index?: number) => Promise<void>

/** A question of the agent. The main process closes it after the answer. */
export function HumanDecisionPrompt({ taskId, prompt }: { taskId: string; prompt: DecisionPrompt }) {
  const [isAnswered, setAnswered] = useState(false)
  const { promptId, type, question, call, multiSelect, items = [], trustedFolder } = prompt
  const { conversationId = '' } = taskById(taskId) ?? {}
  // The trust is stored before the reply goes out, so the agent doesn't continue without it. Index
  // 0 means trusted and another option means not trusted, while an answer without an index leaves
  // the trust as it is. If storing fails, the answer is sent all the same.
  const answer: Answer = async (choice, index) => {
    setAnswered(true)
    if (trustedFolder && index !== undefined) await setTrust(trustedFolder, index === 0).catch(() => {})
    const reply = await hostApi.agent.respondToPrompt(taskId, choice, index, promptId).catch(() => undefined)
    // The fieldset stays locked after a success until the prompt is closed. Only a failure unlocks
    // it, so that the user can answer again.
    if (!reply?.success) return setAnswered(false)
    if (type !== 'workspace') return
    const isFolder = await pathExists(choice) // the user may have typed something else, or let the task choose
    chooseFolder(conversationId, isFolder ? { path: choice, name: fileNameOf(choice) } : null)
  }
  // Choosing automatic execution also marks the conversation as approving plans, which goes beyond
  // this one prompt, so it is stored apart from the answer.
  const choose = (choice: RequirementChoice) => {
    if (choice.isAuto) changeConversation(conversationId, (each) => ({ ...each, approvesPlans: true }))
    void answer(encodeRequirements(choice))
  }
  return (
    <Card tone="asking" title={withoutEmoji(question)}>
      {call && <AskedCall id={promptId} {...call} />}
      <fieldset className="card-prompt" disabled={isAnswered}>
        {multiSelect && items.length > 0 ? (
          <RequirementPicker
            promptId={promptId}
            items={items}
            onChoose={choose}
            onRegenerate={() => void answer(OTHER_REQUIREMENTS)}
          />
        ) : (
          <Choices prompt={prompt} answer={answer} />
        )}
      </fieldset>
    </Card>
  )
}

/** The tool call that waits for the answer, as it is shown in the transcript. */
function AskedCall({ id, diff, ...metadata }: { id: string } & NonNullable<DecisionPrompt['call']>) {
  // The call is wrapped as a transcript step, so that the transcript's helpers can describe it.
  // Content and timestamp only fill required fields. The diff is kept out of the metadata, because
  // it is drawn by its own view in place of the details.
  const call: AgentStep = { id, type: 'tool_call', content: '', timestamp: 0, metadata }
  const { icon, label } = describeCall(call)
  const Details = isCommand(call) ? CommandDetails : CallDetails
  return (
    <div className="asked-call">
      <p>
        <Icon name={icon} size={14} />
        <span className="tool-verb">{label}</span>
        {diff && <CallTarget call={call} />}
        {diff && <LineCounts diffs={[diff]} />}
      </p>
      {diff ? <DiffView diff={diff} /> : <Details call={call} />}
    </div>
  )
}

/** Offers the options, a field for the user's own words, and leaving the decision to the agent. */
function Choices({ prompt, answer }: { prompt: DecisionPrompt; answer: Answer }) {
  const { promptId, type, options, textInput } = prompt
  const isFolder = type === 'workspace'
  // Without options the field is open from the start, as there would be nothing else to answer
  // with. The suffix keeps this flag apart from the text, which is stored under the bare promptId.
  const [isWriting, setWriting] = useKeptState(`${promptId}:writing`, options.length === 0)
  // Only take the focus when the user has opened the field, not when a question appears.
  const [isWanted, setWanted] = useState(false)
  const write = (isWriting: boolean) => {
    setWanted(isWriting)
    setWriting(isWriting)
  }
  const [text, setText] = useKeptState(promptId, '')
  const choose = (option: string, index: number) => {
    // An option that starts with the pencil asks for the user's own words, so it opens the field
    // instead of being sent. The variant for changes also fills in a prefix, but only if the field
    // is empty, so a text that was already typed survives. Without textInput there is no field,
    // and the option is sent like the others.
    if (!textInput || !option.startsWith('✏️')) return void answer(option, index)
    if (option.startsWith('✏️ 修改')) setText(text || '修改: ')
    write(true)
  }
  // A chosen folder is sent at once, and closing the dialog without a choice leaves the question
  // open.
  const browse = async () => {
    const folder = await hostApi.workspace.chooseFolder()
    if (folder) void answer(folder.path)
  }
  return (
    <>
      {options.map((option, index) => {
        // A folder shows its name with the full path as the hint. Other options are split at the
        // arrow: "Fast → fewer checks" gives the label "Fast" and the hint "fewer checks". This
        // affects the display alone, since the click sends the unchanged option.
        const [label = '', hint] = isFolder ? [fileNameOf(option), option] : withoutEmoji(option).split(' → ')
        return (
          <Button
            key={option}
            icon={isFolder ? 'Folder' : undefined}
            className="card-option"
            onClick={() => choose(option, index)}
          >
            <span>{label}</span>
            {hint && <small>{hint}</small>}
          </Button>
        )
      })}
      {textInput && isWriting && (
        <OwnWords prompt={prompt} text={text} setText={setText} answer={answer} takesFocus={isWanted} />
      )}
      {textInput && (
        <div className="card-more">
          {isFolder && (
            <Button kind="quiet" onClick={browse}>
              浏览…
            </Button>
          )}
          {options.length > 0 && (
            <Button kind="quiet" onClick={() => write(!isWriting)}>
              {isWriting ? '收起，使用选项按钮' : '自定义输入'}
            </Button>
          )}
          <Button kind="quiet" onClick={() => answer(AI_DECIDES)}>
            让 AI 决定
          </Button>
        </div>
      )}
    </>
  )
}

/**
 * The text belongs to the parent, so it outlasts this field when the user collapses it.
 */
interface OwnWordsProps {
  prompt: DecisionPrompt
  text: string
  setText(text: string): void
  answer: Answer
  takesFocus: boolean
}

function OwnWords({ prompt, text, setText, answer, takesFocus }: OwnWordsProps) {
  const { type, placeholder, suggestions = [] } = prompt
  const input = useRef<HTMLDivElement>(null)
  const send = () => void (text.trim() && answer(text.trim()))
  // Shift+Enter stays a line break, and an Enter that confirms a word in an input method must not
  // send the half-written answer. The default is prevented so that sending doesn't add a line
  // break.
  const sendOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return
    event.preventDefault()
    send()
  }
  // A suggestion replaces the text but isn't sent, so the user can still change it. The field is
  // looked up through the wrapper, which holds the ref.
  const suggest = (suggestion: string) => {
    setText(suggestion)
    input.current?.querySelector('textarea')?.focus()
  }
  return (
    <div className="card-text" ref={input}>
      <TextArea
        rows={type === 'workspace' ? 1 : 3}
        autoFocus={takesFocus}
        value={text}
        placeholder={placeholder || '请在这里输入...'}
        aria-label="你的回答"
        onChange={setText}
        onKeyDown={sendOnEnter}
      />
      {suggestions.length > 0 && (
        <div className="card-suggestions">
          <span>试试这些：</span>
          {suggestions.map((suggestion) => (
            <Button key={suggestion} aria-pressed={suggestion === text} onClick={() => suggest(suggestion)}>
              {suggestion}
            </Button>
          ))}
        </div>
      )}
      <div className="card-buttons">
        <Button kind="primary" disabled={!text.trim()} onClick={send}>
          发送
        </Button>
      </div>
    </div>
  )
}
