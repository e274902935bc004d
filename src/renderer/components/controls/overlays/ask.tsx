import { useState, type FormEvent, type ReactNode } from 'react'
import { create } from 'zustand'
import { Icon } from '../../../theme/Icon'
import type { IconName } from '../../../theme/icons'
import { Button } from '../buttons/Button'
import { TextField } from '../Fields'
import { Dialog } from './Dialog'

interface ChoiceOf<Answer> {
  label: string
  answer: Answer
  isDanger?: boolean
}

interface Question<Answer> {
  title: string
  message?: string
  /** The last one is the main action. */
  choices?: ChoiceOf<Answer>[]
  /** Choices with an explanation, shown as a list. */
  explainedChoices?: (ChoiceOf<Answer> & { icon: IconName; detail?: string })[]
  /** Content above the choices. */
  children?: ReactNode
  /** In pixels. */
  width?: number
  /**
   * Set if the question appears without an action of the user. A click that was meant for the page can't
   * close or answer it then.
   */
  isUnexpected?: boolean
  /** Closes the question when it settles. */
  closeWhen?: Promise<unknown>
}

interface TextQuestion {
  title: string
  placeholder?: string
  initial?: string
}

type Asked = { kind: 'choice'; question: Question<unknown> } | { kind: 'text'; question: TextQuestion }
type Open = Asked & { id: number; answer(value: unknown): void }

/** The open questions. They are shown one after another. */
const useQuestions = create<{ open: Open[] }>()(() => ({ open: [] }))
let lastId = 0

/** Shows a dialog with choices. Resolves with null if the user closes it. */
export const askToChoose = <Answer,>(question: Question<Answer>): Promise<Answer | null> =>
  ask({ kind: 'choice', question })

/** Asks for confirmation before an action that can't be undone. `act` is the label of its button. */
export const askIfSure = async (title: string, act: string, message?: string): Promise<boolean> =>
  (await askToChoose({ title, message, choices: [{ label: act, answer: true, isDanger: true }] })) ?? false

/** Asks for a text. Resolves with null if it is cancelled or blank. */
export const askForText = (question: TextQuestion): Promise<string | null> => ask({ kind: 'text', question })

function ask<Answer>(asked: Asked): Promise<Answer | null> {
  // Otherwise the same key press could answer the question.
  if (window.event?.type === 'keydown') window.event.preventDefault()
  return new Promise((resolve) => {
    const id = ++lastId
    const answer = (value: unknown) => {
      useQuestions.setState(({ open }) => ({ open: open.filter((other) => other.id !== id) }))
      resolve(value as Answer | null)
    }
    useQuestions.setState(({ open }) => ({ open: [...open, { ...asked, id, answer }] }))
    if (asked.kind === 'choice') void asked.question.closeWhen?.finally(() => answer(null))
  })
}

/** Shows the open question. Must be rendered once per page. */
export function Questions() {
  const [first] = useQuestions(({ open }) => open)
  if (!first) return null
  return first.kind === 'choice' ? <Choice key={first.id} {...first} /> : <Text key={first.id} {...first} />
}

function Choice({ question, answer }: { question: Question<unknown>; answer(value: unknown): void }) {
  const { title, message, choices = [], explainedChoices = [], children, width, isUnexpected } = question
  return (
    <Dialog
      className={isUnexpected ? 'dialog-by-itself' : undefined}
      title={title}
      width={width}
      onClose={() => answer(null)}
      footer={
        <>
          {!isUnexpected && <Button onClick={() => answer(null)}>取消</Button>}
          {choices.map((choice, index) => (
            <Button
              key={choice.label}
              kind={index === choices.length - 1 ? 'primary' : 'plain'}
              isDanger={choice.isDanger}
              onClick={() => answer(choice.answer)}
            >
              {choice.label}
            </Button>
          ))}
        </>
      }
    >
      {message && <p>{message}</p>}
      {children}
      {explainedChoices.length > 0 && (
        <ul className="dialog-ways">
          {explainedChoices.map((way) => (
            <li key={`${way.label} ${way.detail}`}>
              <button
                type="button"
                data-danger={way.isDanger || undefined}
                onClick={() => answer(way.answer)}
              >
                <Icon name={way.icon} size={16} />
                <strong>{way.label}</strong>
                {way.detail && <small>{way.detail}</small>}
              </button>
            </li>
          ))}
        </ul>
      )}
    </Dialog>
  )
}

function Text({ question, answer }: { question: TextQuestion; answer(value: unknown): void }) {
  const { title, placeholder = '输入内容...', initial = '' } = question
  const [text, setText] = useState(initial)
  const submit = (event?: FormEvent) => {
    event?.preventDefault()
    answer(text.trim() || null)
  }
  return (
    <Dialog
      title={title}
      onClose={() => answer(null)}
      footer={
        <>
          <Button onClick={() => answer(null)}>取消</Button>
          <Button kind="primary" onClick={() => submit()}>
            确定
          </Button>
        </>
      }
    >
      <form onSubmit={submit}>
        <TextField aria-label={title} placeholder={placeholder} value={text} onChange={setText} />
      </form>
    </Dialog>
  )
}
