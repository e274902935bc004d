/*
 * Sends a conversation to the chosen model and stores the reply, or the error, in a new answer.
 * The exchange is added first and the conversation is read afterwards, so the request is built
 * from the state that includes it.
 */
import type { ChatRequest } from '../../../../shared/hostApi/chat'
import type { ChatAttachment, ConversationPart } from '../../../../shared/conversation'
import { failure } from '../../../../shared/result'
import { getSystemPrompt } from '../../../services/aiConfig'
import { writeAnswer } from '../../../stores/answers/writeAnswer'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { chosenModel } from './chosenModel'
import { addExchange, newAnswer } from './taskAnswers'

interface Question {
  said?: string
  files?: ChatAttachment[]
}

/** Has the model answer what is said, or again what was said last. Settles when the answer has ended. */
export async function answerQuestion(conversationId: string, { said, files }: Question = {}): Promise<void> {
  const model = chosenModel()
  // Without a model, nothing has been stored yet.
  if (!model) return
  const answer = newAnswer({ isStreaming: true })
  await writeAnswer(conversationId, answer, async () => {
    await addExchange(conversationId, { said, files, answer })
    // A rejected call is turned into the same shape as a reported failure, so one check of success
    // below covers both.
    const reply = await hostApi.chat
      .sendStream({ ...model, messages: messagesOf(conversationById(conversationId)) })
      .catch((error: unknown) => failure(error, '模型没有回答'))
    return (message) => ({
      ...message,
      ...(reply.success ? { content: reply.data.content } : { error: reply.error }),
      durationMs: Date.now() - answer.timestamp,
    })
  })
}

/**
 * The system prompt comes first. Messages with empty content are left out, such as an answer
 * without text so far.
 */
const messagesOf = (conversation?: ConversationPart): ChatRequest['messages'] => [
  { role: 'system', content: getSystemPrompt() },
  ...(conversation?.messages ?? [])
    .filter(({ content }) => content)
    .map(({ role, content }) => ({ role, content })),
]
