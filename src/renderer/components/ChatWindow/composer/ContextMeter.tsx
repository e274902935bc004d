import { useEffect, useState } from 'react'
import { assumedRoom } from '../../../../shared/models/models'
import type { ModelChoice } from '../../../../shared/hostApi/models'
import { useConversationStore } from '../../../stores/conversations/conversationStore'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { chosenModel, useChosenModel } from '../../../services/models/chosenModel'
import { contextLengthOf, nextRequestTokens } from '../sending/contextLength'
import './contextMeter.css'

const ROUND = 31 * Math.PI

interface ContextMeterProps {
  conversationId: string
  /** Whether the next message is a question for the model, not a task. */
  isQuestion: boolean
}

/** Shows how much of the model's context window the next request will take. */
export function ContextMeter({ conversationId, isQuestion }: ContextMeterProps) {
  const [length, setLength] = useState(Infinity)
  const conversation = useConversationStore(({ opened }) => opened[conversationId])
  const tokens = useTaskStore(({ tasks }) =>
    conversation
      ? nextRequestTokens(conversation, length, (id) => tasks.find((task) => task.id === id)?.contextTokens)
      : 0,
  )
  useChosenModel()
  const model = JSON.stringify(chosenModel())
  // The length is read again after each answer, because a refusal may have corrected it.
  useEffect(() => {
    let isCurrent = true
    const choice = JSON.parse(model) as ModelChoice | null
    if (choice && tokens > 0)
      void contextLengthOf(choice, isQuestion ? undefined : assumedRoom).then(
        (length) => isCurrent && setLength(length),
      )
    return () => {
      isCurrent = false
    }
  }, [model, tokens, isQuestion])
  const percent = Math.min(100, Math.round((tokens / length) * 100))
  if (percent === 0) return null
  const state = percent >= 90 ? 'danger' : percent >= 70 ? 'warn' : ''
  const title = `${percent}% - ${inThousands(tokens)}/${inThousands(length)} 上下文已使用`
  return (
    <svg className={`context-meter ${state}`} viewBox="0 0 36 36" role="img" aria-label={title}>
      <title>{title}</title>
      <circle cx="18" cy="18" r="15.5" />
      <circle
        cx="18"
        cy="18"
        r="15.5"
        strokeDasharray={ROUND}
        strokeDashoffset={ROUND * (1 - percent / 100)}
      />
      <text x="18" y="18">
        {percent}%
      </text>
    </svg>
  )
}

/** Shortens a number: 1234 becomes 1.2k, 128000 becomes 128k. */
function inThousands(count: number): string {
  if (!count) return '0'
  return `${(count / 1000).toFixed(count < 10_000 ? 1 : 0).replace(/\.0$/, '')}k`
}
