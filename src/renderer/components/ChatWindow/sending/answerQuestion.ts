import type { ChatRequest } from '../../../../shared/hostApi/chat'
import type { ChatMessage, ConversationPart } from '../../../../shared/conversation'
import { failure } from '../../../../shared/result'
import { getSystemPrompt } from '../../../services/aiConfig'
import { writeAnswer } from '../../../stores/answers/writeAnswer'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { chosenModel } from './chosenModel'

/** Has the model answer the question that a conversation ends with. Settles when the answer has ended. */
export async function answerQuestion(conversationId: string): Promise<void> {
  const conversation = conversationById(conversationId)
  const model = chosenModel()
  if (!conversation || !model) return
  const timestamp = Date.now()
  const answer: ChatMessage = { id: `a-${timestamp}`, role: 'assistant', content: '', timestamp }
  await writeAnswer(conversationId, answer, async () => {
    const reply = await hostApi.chat
      .sendStream({ ...model, messages: messagesOf(conversation) })
      .catch((error: unknown) => failure(error, '模型没有回答'))
    return (message) => ({
      ...message,
      ...(reply.success ? { content: reply.data.content } : { error: reply.error }),
      durationMs: Date.now() - timestamp,
    })
  })
}

const messagesOf = ({ messages }: ConversationPart): ChatRequest['messages'] => [
  { role: 'system', content: getSystemPrompt() },
  ...messages.filter(({ content }) => content).map(({ role, content }) => ({ role, content })),
]
