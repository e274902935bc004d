/*
 * Shows a question of the agent and sends back one answer: an option, a typed text, a chosen
 * folder, or the decision to leave it to the AI. All four ways go through `answer`, which locks
 * the card while the reply is under way. The card never removes itself; that is up to its parent.
 */
import { useState, type FormEvent } from 'react'
import { AI_DECIDES, type DecisionPrompt } from '../../../../shared/agent/events'
import { plain } from './texts'

/** A question of the agent: an answer is chosen, or written. The agent takes the card away. */
export function PromptCard({ taskId, prompt }: { taskId: string; prompt: DecisionPrompt }) {
  const [isAnswered, setAnswered] = useState(false)
  const [text, setText] = useState('')
  const { promptId, type, question, options, textInput, placeholder, suggestions = [] } = prompt
  // Only the listed options pass an index; typed text, folders and AI_DECIDES are sent without
  // one.
  const answer = async (choice: string, index?: number) => {
    setAnswered(true)
    // A rejected call becomes undefined and is treated like a refusal: the card is unlocked for
    // another try. After a success it stays locked, so that no second answer is sent.
    const reply = await hostApi.agent.respondToPrompt(taskId, choice, index, promptId).catch(() => undefined)
    if (!reply?.success) setAnswered(false)
  }
  const answerText = (event: FormEvent) => {
    event.preventDefault()
    // Pressing Enter can submit the form too, so blank text is checked here as well.
    if (text.trim()) void answer(text.trim())
  }
  const browse = async () => {
    const folder = await hostApi.workspace.chooseFolder()
    // The folder is sent at once, without passing through the text field. If none was chosen, the
    // card stays as it is.
    if (folder) void answer(folder.path)
  }
  return (
    <section className="card card-prompt" aria-label="需要你的回答">
      <p className="card-question">{plain(question)}</p>
      <fieldset disabled={isAnswered}>
        {options.map((option, index) => {
          // "Yes → keep the file" shows "Yes" with the hint "keep the file"; without an arrow
          // there is no hint. The answer sent is the whole option, not the label.
          const [label = '', hint] = plain(option).split(' → ')
          return (
            <button key={option} type="button" className="card-option" onClick={() => answer(option, index)}>
              <span>{label}</span>
              {hint && <small>{hint}</small>}
            </button>
          )
        })}
        {textInput && (
          <form className="card-text" onSubmit={answerText}>
            <input
              value={text}
              placeholder={placeholder || '写下你的回答'}
              aria-label="你的回答"
              list={suggestions.length > 0 ? promptId : undefined}
              onChange={(event) => setText(event.target.value)}
            />
            <datalist id={promptId}>
              {suggestions.map((suggestion) => (
                <option key={suggestion} value={suggestion} />
              ))}
            </datalist>
            {type === 'workspace' && (
              <button type="button" onClick={browse}>
                浏览…
              </button>
            )}
            <button type="submit" disabled={!text.trim()}>
              回答
            </button>
          </form>
        )}
        <button type="button" className="card-quiet" onClick={() => answer(AI_DECIDES)}>
          让 AI 决定
        </button>
      </fieldset>
    </section>
  )
}
