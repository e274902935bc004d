import { useEffect, useState } from 'react'
import { taskIdOf, type ChatMessage } from '../../../../shared/conversation'
import type { ModelChoice } from '../../../../shared/hostApi/models'
import { useConversationStore } from '../../../stores/conversations/conversationStore'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { chosenModel, useChosenModel } from '../../../services/models/chosenModel'
import { contextLengthOf, tokensOf } from '../sending/contextLength'
import './contextMeter.css'

const ROUND = 31 * Math.PI
const noMessages: ChatMessage[] = []

/** Shows how much of the model's context window is used. */
export function ContextMeter({ conversationId }: { conversationId: string }) {
  const [length, setLength] = useState(Infinity)
  const tokens = useTokensIn(conversationId, length)
  useChosenModel()
  const model = JSON.stringify(chosenModel())
  // The length is read again after each answer, because a refusal may have corrected it.
  useEffect(() => {
    let isCurrent = true
    const choice = JSON.parse(model) as ModelChoice | null
    if (choice && tokens > 0) void contextLengthOf(choice).then((length) => isCurrent && setLength(length))
    return () => {
      isCurrent = false
    }
  }, [model, tokens])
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

/** Estimates the next request: the size of the latest one, as its task has reported it, and the messages since. */
function useTokensIn(conversationId: string, length: number): number {
  const messages = useConversationStore(({ opened }) => opened[conversationId]?.messages) ?? noMessages
  return useTaskStore(({ tasks }) => {
    const reportedBy = (message: ChatMessage) =>
      tasks.find(({ id }) => id === taskIdOf(message))?.contextTokens ?? 0
    const at = messages.findLastIndex((message) => reportedBy(message) > 0)
    const reported = at < 0 ? 0 : reportedBy(messages[at]!)
    return messages.slice(at + 1).reduce((sum, message) => sum + tokensOf(message, length), reported)
  })
}

/** Shortens a number: 1234 becomes 1.2k, 128000 becomes 128k. */
function inThousands(count: number): string {
  if (!count) return '0'
  return `${(count / 1000).toFixed(count < 10_000 ? 1 : 0).replace(/\.0$/, '')}k`
}
