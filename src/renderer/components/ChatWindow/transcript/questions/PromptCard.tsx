/*
 * Shows a question of the agent as a card with option buttons, a text form and a button that
 * leaves the decision to the agent. All of them pass through one function that locks the fieldset
 * and sends the choice with the promptId. The typed text lives in the card's own state, so it is
 * lost when the card is unmounted.
 */
import { useRef, useState, type FormEvent } from 'react'
import { AI_DECIDES, type DecisionPrompt } from '../../../../../shared/agent/events'
import { Button } from '../../../controls/Button'
import { Card } from '../../../controls/Card'
import { TextField } from '../../../controls/Fields'
import { withoutEmoji } from '../withoutEmoji'

/** A question of the agent: an answer is chosen, or written. The agent takes the card away. */
export function PromptCard({ taskId, prompt }: { taskId: string; prompt: DecisionPrompt }) {
  const [isAnswered, setAnswered] = useState(false)
  const [text, setText] = useState('')
  const form = useRef<HTMLFormElement>(null)
  const { promptId, type, question, options, textInput, placeholder, suggestions } = prompt
  // The index is passed for a listed option only. An unsuccessful reply or a failed request
  // unlocks the fieldset, while a success leaves it locked.
  const answer = async (choice: string, index?: number) => {
    setAnswered(true)
    const reply = await hostApi.agent.respondToPrompt(taskId, choice, index, promptId).catch(() => undefined)
    if (!reply?.success) setAnswered(false)
  }
  // Without preventDefault, submitting the form would reload the page. The check for blank text is
  // needed besides the disabled button, because it guards the sending itself.
  const answerText = (event: FormEvent) => {
    event.preventDefault()
    if (text.trim()) void answer(text.trim())
  }
  // A pencil option stands for an answer in the user's own words, so it moves the focus to the
  // text field and sends nothing. If the prompt takes no text, it is sent like any other option.
  const choose = (option: string, index: number) => {
    const isToBeWritten = textInput && option.startsWith('✏️')
    if (isToBeWritten) form.current?.querySelector('input')?.focus()
    else void answer(option, index)
  }
  const browse = async () => {
    const folder = await hostApi.workspace.chooseFolder()
    if (folder) void answer(folder.path)
  }
  return (
    <Card tone="asking" title={withoutEmoji(question)}>
      <fieldset className="card-prompt" disabled={isAnswered}>
        {options.map((option, index) => {
          // "Yes → keeps the file" becomes the label "Yes" and the hint "keeps the file". Without
          // an arrow there is no hint.
          const [label = '', hint] = withoutEmoji(option).split(' → ')
          return (
            <Button key={option} className="card-option" onClick={() => choose(option, index)}>
              <span>{label}</span>
              {hint && <small>{hint}</small>}
            </Button>
          )
        })}
        {textInput && (
          <form ref={form} className="card-text" onSubmit={answerText}>
            <TextField
              value={text}
              placeholder={placeholder || '写下你的回答'}
              aria-label="你的回答"
              suggestions={suggestions}
              onChange={setText}
            />
            {type === 'workspace' && <Button onClick={browse}>浏览…</Button>}
            <Button type="submit" disabled={!text.trim()}>
              回答
            </Button>
          </form>
        )}
        <Button kind="quiet" className="card-decide" onClick={() => answer(AI_DECIDES)}>
          让 AI 决定
        </Button>
      </fieldset>
    </Card>
  )
}
